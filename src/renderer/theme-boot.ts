import { applySystemTheme } from './common/page.ts'

/** Runs in the head of a page, before its first paint. Applies the colours and the language of the page's address. */

const query = new URLSearchParams(location.search)
const dark = query.get('dark')
applySystemTheme(dark === '1' || dark === '0' ? dark === '1' : undefined)

const lang = query.get('lang')
if (lang === 'fr' || lang === 'en') document.documentElement.lang = lang

# What the Windows installer asks beyond the usual pages, and what it then has the application do. Silent installations
# take the answers that are given here; an update asks nothing and keeps what was chosen.

!include "nsDialogs.nsh"
!include "LogicLib.nsh"

!ifndef BUILD_UNINSTALLER
  Var wantsKivoCli
  Var wantsExplorerMenu
  Var wantsLinks
  Var wantsShortcut
  Var wantsAutostart
  Var kivoCliBox
  Var explorerMenuBox
  Var linksBox
  Var shortcutBox
  Var autostartBox
  Var kivoCliState
!endif

# Everything the application keeps is the person's own, so it is installed for them alone.
!macro customInstallMode
  StrCpy $isForceCurrentInstall "1"
!macroend

!macro customHeader
  !ifndef BUILD_UNINSTALLER
    LangString choicesTitle 1036 "Options"
    LangString choicesTitle 1033 "Options"
    LangString choicesText 1036 "Vous pourrez changer tout cela plus tard."
    LangString choicesText 1033 "You can change all of this later."
    LangString kivoCliText 1036 "Installer Kivo CLI, l’agent qui travaille dans vos dossiers"
    LangString kivoCliText 1033 "Install Kivo CLI, the agent that works in your folders"
    LangString explorerMenuText 1036 "Ajouter Kivo Desktop au menu du clic droit de l’Explorateur"
    LangString explorerMenuText 1033 "Add Kivo Desktop to the right-click menu of File Explorer"
    LangString linksText 1036 "Ouvrir les liens kivoai: avec Kivo Desktop (nécessaire pour se connecter par le navigateur)"
    LangString linksText 1033 "Open kivoai: links with Kivo Desktop (needed to sign in through the browser)"
    LangString shortcutText 1036 "Créer un raccourci sur le bureau"
    LangString shortcutText 1033 "Create a shortcut on the desktop"
    LangString autostartText 1036 "Démarrer Kivo Desktop avec l’ordinateur"
    LangString autostartText 1033 "Start Kivo Desktop with the computer"
  !endif
!macroend

!macro customInit
  StrCpy $wantsKivoCli ${BST_CHECKED}
  StrCpy $wantsExplorerMenu ${BST_CHECKED}
  StrCpy $wantsLinks ${BST_CHECKED}
  StrCpy $wantsShortcut ${BST_CHECKED}
  ${If} ${isNoDesktopShortcut}
    StrCpy $wantsShortcut ${BST_UNCHECKED}
  ${EndIf}
  StrCpy $wantsAutostart ${BST_UNCHECKED}
!macroend

!macro choice BOX TOP TEXT STATE
  ${NSD_CreateCheckbox} 0 ${TOP} 100% 20u "${TEXT}"
  Pop ${BOX}
  ${NSD_AddStyle} ${BOX} ${BS_MULTILINE}
  ${NSD_SetState} ${BOX} ${STATE}
!macroend

!macro customPageAfterChangeDir
  Page custom choicesShow choicesLeave

  Function choicesShow
    ${If} ${isUpdated}
      Abort
    ${EndIf}
    !insertmacro MUI_HEADER_TEXT "$(choicesTitle)" "$(choicesText)"
    nsDialogs::Create 1018
    Pop $0
    !insertmacro choice $kivoCliBox 0u "$(kivoCliText)" $wantsKivoCli
    !insertmacro choice $explorerMenuBox 22u "$(explorerMenuText)" $wantsExplorerMenu
    !insertmacro choice $linksBox 44u "$(linksText)" $wantsLinks
    !insertmacro choice $shortcutBox 66u "$(shortcutText)" $wantsShortcut
    !insertmacro choice $autostartBox 88u "$(autostartText)" $wantsAutostart
    nsDialogs::Show
  FunctionEnd

  Function choicesLeave
    ${NSD_GetState} $kivoCliBox $wantsKivoCli
    ${NSD_GetState} $explorerMenuBox $wantsExplorerMenu
    ${NSD_GetState} $linksBox $wantsLinks
    ${NSD_GetState} $shortcutBox $wantsShortcut
    ${NSD_GetState} $autostartBox $wantsAutostart
  FunctionEnd
!macroend

!macro customInstall
  ${If} ${isUpdated}
    ExecWait '"$appExe" --kivoai-setup=upgrade-kivo-cli'
  ${Else}
    StrCpy $kivoCliState "skipped"
    ${If} $wantsKivoCli = ${BST_CHECKED}
      ClearErrors
      ExecWait '"$appExe" --kivoai-setup=install-kivo-cli' $0
      ${If} ${Errors}
        StrCpy $0 30
      ${EndIf}
      ${Switch} $0
        ${Case} 0
        ${Case} 1
          StrCpy $kivoCliState "installed"
          ${Break}
        ${Case} 10
          StrCpy $kivoCliState "kept"
          ${Break}
        ${Case} 20
          StrCpy $kivoCliState "unavailable"
          ${Break}
        ${Default}
          StrCpy $kivoCliState "failed"
      ${EndSwitch}
    ${EndIf}

    # An earlier installation may have left what is no longer wished.
    ${If} $wantsExplorerMenu = ${BST_CHECKED}
      ExecWait '"$appExe" --kivoai-setup=explorer-menu-on'
    ${Else}
      ExecWait '"$appExe" --kivoai-setup=explorer-menu-off'
    ${EndIf}
    ${If} $wantsLinks <> ${BST_CHECKED}
      DeleteRegKey HKCU "Software\Classes\kivoai"
    ${EndIf}
    ${If} $wantsShortcut <> ${BST_CHECKED}
      WinShell::UninstShortcut "$newDesktopLink"
      Delete "$newDesktopLink"
    ${EndIf}

    # The moment names this installation: the application takes its choices over once.
    ${GetTime} "" "L" $0 $1 $2 $3 $4 $5 $6
    CreateDirectory "$APPDATA\${PRODUCT_NAME}"
    FileOpen $7 "$APPDATA\${PRODUCT_NAME}\installer.json" w
    FileWrite $7 '{"id":"$2-$1-$0.$4-$5-$6","protocol":$wantsLinks,"autostart":$wantsAutostart,'
    FileWrite $7 '"desktopShortcut":$wantsShortcut,"kivoCli":"$kivoCliState"}'
    FileClose $7
  ${EndIf}
!macroend

!macro customUnInstall
  ${IfNot} ${isUpdated}
    ExecWait '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" --kivoai-setup=explorer-menu-off'
    DeleteRegKey HKCU "Software\Classes\kivoai"
    DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "${APP_ID}"
  ${EndIf}
!macroend

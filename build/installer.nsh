; What the inference runtime needs of the system. Quiet, and harmless where it is there already.
!macro customInstall
  IfFileExists "$INSTDIR\vc_redist.x64.exe" 0 +2
    ExecWait '"$INSTDIR\vc_redist.x64.exe" /install /quiet /norestart'
!macroend

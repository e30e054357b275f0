import { execFileSync } from 'node:child_process';
import { cpSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { withCertificate } from '../certificate';
import { addUpdateFeed } from '../feed';
import type { PackageKind } from '../kind';
import { applicationFolder, packagedPrograms, packagedResourcesRoot } from '../layout';
import { PRODUCT } from '../product';
import { contentTarget } from '../target';
import { winOrtDllExtraFiles, winVcRedistExtraFiles } from './extra-files';
import { sign, signAll, writeSigner } from './signing';
import { makeWindowProgram } from './window-program';

const { name, id, program, version, maintainer } = PRODUCT;

export const nsis: PackageKind = {
  name: 'nsis',
  tools: [
    ['nsis', '/usr/bin/makensis'],
    ['osslsigncode', '/usr/bin/osslsigncode'],
  ],
  updatesItself: true,
  make: (appRoot, target, folder) =>
    withCertificate((certificate) => {
      const { node } = packagedPrograms(appRoot, target.platform);
      makeWindowProgram(node);
      const libraries = winOrtDllExtraFiles(contentTarget(target), applicationFolder(appRoot, 'win32'));
      for (const { from, to, files } of [...libraries, ...winVcRedistExtraFiles(target)])
        for (const file of files) cpSync(join(from, file), join(appRoot, to, file));
      cpSync('build/icon.ico', join(appRoot, `${program}.ico`));
      addUpdateFeed(packagedResourcesRoot(appRoot, target.platform));
      const signer = certificate && writeSigner(certificate);
      if (signer) signAll(signer, appRoot);
      const installer = join(folder, `${name}-${version}-${target.arch}-setup.exe`);
      const script = join(folder, 'setup.nsi');
      // The byte order mark tells the compiler that the text is Unicode.
      writeFileSync(script, `\ufeff${installerScript(appRoot, installer, signer)}`);
      execFileSync('makensis', ['-V2', script], { stdio: 'inherit' });
      if (signer) sign(signer, installer);
      return installer;
    }),
};

/**
 * Its files can't be replaced while it runs: an installation would be half old and half new. One that has begun an
 * update ends within ten seconds.
 */
const waitForEnd = (node: string) => `  StrCpy $1 0
  again:
  ClearErrors
  IfFileExists "${node}" 0 ended
  FileOpen $0 "${node}" a
  IfErrors 0 closed
  IntOp $1 $1 + 1
  Sleep 250
  IntCmp $1 40 0 again
  MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "${name} 正在运行。请先关闭它，然后重试。" /SD IDCANCEL IDRETRY again
  Abort
  closed:
  FileClose $0
  ended:`;

const UNINSTALL = `Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\${id}`;

/** For the user alone, who needs no rights for it. Uninstalling leaves the user's data where it is. */
export function installerScript(appRoot: string, installer: string, signer?: string | null): string {
  const programs = packagedPrograms('$INSTDIR', 'win32');
  const desktop = join(applicationFolder('$INSTDIR', 'win32'), 'native/build/Release/desktop.exe');
  const [node, entry, naming] = [programs.node, programs.entry, desktop].map((path) =>
    path.replaceAll('/', '\\'),
  );
  const shortcut = (place: string) =>
    `  CreateShortcut "${place}\\${name}.lnk" "${node}" '"${entry}"' "$INSTDIR\\${program}.ico"
  ExecWait '"${naming}" name-shortcut "${place}\\${name}.lnk"'`;
  return `Target amd64-unicode
!include "${resolve('build/installer.nsh')}"
Name "${name}"
OutFile "${resolve(installer)}"
InstallDir "$LOCALAPPDATA\\Programs\\pellux-studio"
RequestExecutionLevel user
SetCompressor /SOLID lzma
Icon "${resolve('build/icon.ico')}"
LoadLanguageFile "\${NSISDIR}\\Contrib\\Language files\\SimpChinese.nlf"
${
  signer
    ? `!uninstfinalize 'sh "${signer}" "%1"'
`
    : ''
}Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

Function .onInstSuccess
  IfSilent +2
    Exec '"${node}" "${entry}"'
FunctionEnd

Section
${waitForEnd(node)}
  SetOutPath "$INSTDIR"
  RMDir /r "$INSTDIR\\resources"
  File /r "${resolve(appRoot)}/*"
  !insertmacro customInstall
${shortcut('$DESKTOP')}
${shortcut('$SMPROGRAMS')}
  WriteUninstaller "$INSTDIR\\uninstall.exe"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayName" "${name}"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayVersion" "${version}"
  WriteRegStr HKCU "${UNINSTALL}" "Publisher" "${maintainer}"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayIcon" "$INSTDIR\\${program}.ico"
  WriteRegStr HKCU "${UNINSTALL}" "UninstallString" '"$INSTDIR\\uninstall.exe"'
SectionEnd

Section Uninstall
${waitForEnd(node)}
  Delete "$DESKTOP\\${name}.lnk"
  Delete "$SMPROGRAMS\\${name}.lnk"
  DeleteRegKey HKCU "${UNINSTALL}"
  RMDir /r "$INSTDIR"
SectionEnd
`;
}

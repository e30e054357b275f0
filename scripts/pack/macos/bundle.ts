import { PRODUCT } from '../product';
import type { Arch } from '../target';

const { id, name, version } = PRODUCT;

const FOLDER_USES = {
  NSDocumentsFolderUsageDescription: `${name}需要访问“文稿”文件夹以打开照片图库。`,
  NSDownloadsFolderUsageDescription: `${name}需要访问“下载”文件夹以打开照片图库。`,
  NSDesktopFolderUsageDescription: `${name}需要访问“桌面”文件夹以打开照片图库。`,
  NSRemovableVolumesUsageDescription: `${name}需要访问可移动磁盘以打开外部设备中的照片图库。`,
};

/** The oldest system that the AI runtime for this processor takes. */
export const OLDEST_SYSTEM = { arm64: '14.0', x64: '13.4' };
const ARCHITECTURE = { arm64: 'arm64', x64: 'x86_64' };

type Value = string | true | readonly string[];

const properties = (arch: Arch): Record<string, Value> => ({
  CFBundleDisplayName: name,
  CFBundleName: name,
  CFBundleExecutable: name,
  CFBundleIdentifier: id,
  CFBundleIconFile: 'icon.icns',
  CFBundlePackageType: 'APPL',
  CFBundleShortVersionString: version,
  CFBundleVersion: version,
  LSMinimumSystemVersion: OLDEST_SYSTEM[arch],
  // The bundle's program is a script, of which the system can't tell it: it would ask for its translator.
  LSArchitecturePriority: [ARCHITECTURE[arch]],
  // The window is the browser's, with a place of its own in the Dock.
  LSUIElement: true,
  NSHighResolutionCapable: true,
  ...FOLDER_USES,
});

function written(value: Value): string {
  if (value === true) return '<true/>';
  return typeof value === 'string'
    ? `<string>${value}</string>`
    : `<array>${value.map(written).join('')}</array>`;
}

export const propertyList = (arch: Arch) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
${Object.entries(properties(arch))
  .map(([key, value]) => `  <key>${key}</key>${written(value)}`)
  .join('\n')}
</dict></plist>
`;

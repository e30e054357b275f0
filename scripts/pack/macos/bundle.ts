import { PRODUCT } from '../product';

const { id, name, version } = PRODUCT;

const FOLDER_USES = {
  NSDocumentsFolderUsageDescription: `${name}需要访问“文稿”文件夹以打开照片图库。`,
  NSDownloadsFolderUsageDescription: `${name}需要访问“下载”文件夹以打开照片图库。`,
  NSDesktopFolderUsageDescription: `${name}需要访问“桌面”文件夹以打开照片图库。`,
  NSRemovableVolumesUsageDescription: `${name}需要访问可移动磁盘以打开外部设备中的照片图库。`,
};

const PROPERTIES = {
  CFBundleDisplayName: name,
  CFBundleName: name,
  CFBundleExecutable: name,
  CFBundleIdentifier: id,
  CFBundleIconFile: 'icon.icns',
  CFBundlePackageType: 'APPL',
  CFBundleShortVersionString: version,
  CFBundleVersion: version,
  NSHighResolutionCapable: 'true',
  ...FOLDER_USES,
};

export const propertyList = () => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
${Object.entries(PROPERTIES)
  .map(([key, value]) => `  <key>${key}</key><string>${value}</string>`)
  .join('\n')}
</dict></plist>
`;

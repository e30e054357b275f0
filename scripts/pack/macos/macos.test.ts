import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { propertyList } from './bundle';
import { DISK_IMAGE, macPackTargets, windowScript } from './disk-image';
import { macBuilderIdentity, signBundle } from './signing';

afterEach(() => void vi.unstubAllEnvs());

const OWNER = 'Example Co., Ltd. (TEAMID)';

test.each([
  ['', '', null],
  ['certificate.p12', '', undefined],
  ['', OWNER, OWNER],
  ['', `Developer ID Application: ${OWNER}`, OWNER],
  ['', `developer id application:${OWNER} `, OWNER],
])('certificate "%s" of "%s" signs as %s', (certificate, name, identity) => {
  vi.stubEnv('CSC_LINK', certificate);
  vi.stubEnv('CSC_NAME', name);
  expect(macBuilderIdentity()).toBe(identity);
});

test('all code is signed before the bundle that holds it', () => {
  const app = join(mkdtempSync(join(tmpdir(), 'pellux-macos-')), 'A.app');
  const resources = join(app, 'Contents/Resources');
  mkdirSync(join(resources, 'node/bin'), { recursive: true });
  const program = Buffer.alloc(64);
  program.write('cffaedfe0c000001', 'hex');
  writeFileSync(join(resources, 'node/bin/node'), program);
  writeFileSync(join(resources, 'engine.node'), program);
  writeFileSync(join(resources, 'model.onnx'), Buffer.alloc(64));
  const items = ['/Contents/Resources/engine.node', '/Contents/Resources/node/bin/node', ''];
  const ran: string[][] = [];
  const identity = 'A0'.repeat(20);
  const run = (program: string, args: string[]) => {
    ran.push([program, ...args]);
    if (args[0] === 'import') expect(readFileSync(args[1], 'utf8')).toBe('certificate');
    return args[0] === 'find-identity' ? `  1) ${identity} "Developer ID Application: ${OWNER}"` : '';
  };
  const signedBy = (signer: string) => {
    const signed = ran.filter(([program, ...args]) => program === 'codesign' && args.includes(signer));
    return signed.map((args) => args.at(-1)!.replace(app, ''));
  };
  vi.stubEnv('CSC_LINK', '');
  vi.stubEnv('CSC_NAME', '');
  signBundle(app, run);
  expect(ran).toEqual([]);
  vi.stubEnv('CSC_NAME', OWNER);
  signBundle(app, run);
  expect(signedBy(`Developer ID Application: ${OWNER}`)).toEqual(items);

  // The certificate alone names who signs.
  vi.stubEnv('CSC_NAME', '');
  vi.stubEnv('CSC_LINK', Buffer.from('certificate').toString('base64'));
  signBundle(app, run);
  expect(signedBy(identity)).toEqual(items);
  rmSync(join(app, '..'), { recursive: true });
});

describe('the disk image', () => {
  test('has a guide as large as its window', () => {
    const { background, window } = DISK_IMAGE;
    const header = readFileSync(join('build', background));
    expect([header.readUInt32BE(16), header.readUInt32BE(20)]).toEqual([window.width, window.height]);
    expect(windowScript()).toContain('position of item "应用程序" to {495, 235}');
  });

  test.each([
    ['  ', ['dmg']],
    [' https://download.example/updates/desktop ', ['dmg', 'zip']],
  ])('with the feed "%s" comes as %j', (feed, kinds) => {
    vi.stubEnv('PELLUX_UPDATE_FEED_URL', feed);
    expect(macPackTargets('darwin').map(({ name }) => name)).toEqual(kinds);
  });
});

test('the system learns from the bundle what it needs to know', () => {
  const list = propertyList('x64');
  expect(list).toContain('<string>Orvane Tavio需要访问“下载”文件夹以打开照片图库。</string>');
  expect(list).toContain('<key>LSUIElement</key><true/>');
  expect(list).toContain('<key>LSArchitecturePriority</key><array><string>x86_64</string></array>');
});

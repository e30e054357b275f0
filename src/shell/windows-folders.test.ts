/*
 * Checks foldersIn on an export written by hand, with one path as bytes and the other as quoted
 * text, so no registry is needed.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { foldersIn } from './windows-folders';

afterEach(() => void vi.unstubAllEnvs());

/**
 * Two hex digits for each byte, with the zero that ends the text: 'A' gives 41,00,00,00.
 */
const hex = (text: string) =>
  [...Buffer.from(`${text}\0`, 'utf16le')].map((byte) => byte.toString(16).padStart(2, '0')).join(',');

test('pictures and downloads are where the system has them', () => {
  vi.stubEnv('USERPROFILE', 'C:\\Users\\王');
  // As the system breaks its lines.
  const pictures = `"My Pictures"=hex(2):${hex('%USERPROFILE%\\OneDrive\\图片')}`.replace(
    /(.{70},)/g,
    '$1\\\r\n  ',
  );
  const text = ['Windows Registry Editor Version 5.00', '', '[HKEY_CURRENT_USER\\…]', pictures];
  expect(foldersIn(text.join('\r\n'))).toEqual({ pictures: 'C:\\Users\\王\\OneDrive\\图片' });
  text.push('"{374DE290-123F-4565-9164-39C4925E467B}"="D:\\\\下载"', '');
  expect(foldersIn(text.join('\r\n'))).toEqual({
    pictures: 'C:\\Users\\王\\OneDrive\\图片',
    downloads: 'D:\\下载',
  });
});

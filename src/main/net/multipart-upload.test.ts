import { expect, test } from 'vitest';
import { buildMultipartBody } from './multipart-upload';

test('a form holds its fields and the bytes of its file, whatever the names are', () => {
  const data = Buffer.from([0, 255, 13, 10, 45, 45]);
  const file = { name: 'file', filename: '片"头\r\n.mp4', contentType: 'video/mp4', data };
  const { contentType, body } = buildMultipartBody([{ name: 'albumId', value: '12' }], file);
  const boundary = /^multipart\/form-data; boundary=(PelluxForm\S+)$/.exec(contentType)![1];
  expect(body.toString('latin1')).toBe(
    [
      `--${boundary}`,
      'Content-Disposition: form-data; name="albumId"',
      '',
      '12',
      `--${boundary}`,
      `Content-Disposition: form-data; name="file"; filename="${Buffer.from('片%22头%0D%0A.mp4').toString('latin1')}"`,
      'Content-Type: video/mp4',
      '',
      data.toString('latin1'),
      `--${boundary}--`,
      '',
    ].join('\r\n'),
  );
});

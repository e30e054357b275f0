/** How most `cloudLink` members pack their arguments: one record with the session token. */

export const withToken = (token: string): [{ token: string }] => [{ token }];

export const withAlbum = (token: string, albumId: number): [{ token: string; albumId: number }] => [
  { token, albumId },
];

export const withBody =
  <Body extends object>() =>
  (token: string, body: Body): [{ token: string } & Body] => [{ token, ...body }];

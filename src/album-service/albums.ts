import { Refusal } from './refusal';
import { forUser, type Service } from './service';

/** No account has an album yet: lists are empty, and whatever names an album finds none. */
export function serveAlbums(service: Service) {
  const { app } = service;
  const none = forUser(service, () => []);

  app.get('/pc/retouch/albums', none);
  app.get('/album/deleted', none);
  app.post(
    '/album/join',
    forUser(service, () => {
      throw new Refusal('邀请码无效');
    }),
  );
  for (const path of ['/album/*', '/pc/retouch/*']) {
    app.all(
      path,
      forUser(service, () => {
        throw new Refusal('相册不存在或已被删除');
      }),
    );
  }
}

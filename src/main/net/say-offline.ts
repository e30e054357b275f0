import type { AlbumService } from './album-service';

const OFFLINE = '连接不上服务器，请检查网络后重试';

/** For what the user waits for: without a reason, a screen could only say that something has failed. */
export function sayOffline(service: AlbumService): AlbumService {
  const ask: AlbumService['ask'] = async (...request) => {
    const answer = await service.ask(...request);
    return answer.ok || answer.message ? answer : { ...answer, message: OFFLINE };
  };
  return { ...service, ask };
}

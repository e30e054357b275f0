import { inTurn } from '../file-turns';
import type { TaskCall } from '../worker-process';
import {
  createAlbumService,
  type AlbumService,
  type OriginalRequest,
  type UploadName,
  type UploadRequest,
} from './album-service';
import type { ServiceHost } from './service-hosts';

/** How the service is reached, and as whom. */
export interface Road {
  hosts: readonly ServiceHost[];
  deviceId: string;
}

const services = new Map<string, AlbumService>();

/** The same one for the same road: it keeps its connections. */
function serviceBy(road: Road): AlbumService {
  const key = JSON.stringify(road);
  const service =
    services.get(key) ??
    createAlbumService({ hosts: async () => road.hosts, deviceId: async () => road.deviceId });
  services.set(key, service);
  return service;
}

const optionsOf = ({ signal, report }: TaskCall) => ({
  signal,
  onProgress: (...progress: [number, number]) => report(progress),
});

/** Large files keep an event loop busy, with their encryption above all. */
export const transferTasks = {
  /** One that nobody waits for any more may still write when the next one begins. */
  downloadOriginal(this: TaskCall, road: Road, request: OriginalRequest) {
    return inTurn(request.file, () => serviceBy(road).downloadOriginal(request, optionsOf(this)));
  },
  upload(this: TaskCall, road: Road, name: UploadName, request: UploadRequest<UploadName>) {
    return serviceBy(road).upload(name, request, optionsOf(this));
  },
};

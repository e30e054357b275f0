import type { ServiceMessage } from '#shared/album-service-process';
import { startAlbumService } from './server';

/** Runs beside the application, which names its folder and that of its pictures, and ends with it. */
const [folder, pictures] = process.argv.slice(2);
const tell = (message: ServiceMessage) => process.send?.(message);

// Ctrl+C in the terminal reaches this process too, while the application still writes.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

const service = await startAlbumService({
  folder,
  pictures,
  hasExample: true,
  sendTextMessage: (phone, text) => tell({ kind: 'text-message', phone, text }),
});
process.once('disconnect', () => void service.close().finally(() => process.exit(0)));
if (!process.connected) process.exit(0);
tell({ kind: 'ready', address: service.address, certificate: service.certificate });

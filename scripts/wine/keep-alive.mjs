/** Wine 8 refuses a connection that is to be kept alive before it is there, as `fetch` wants it. */
import { Socket } from 'node:net';

const { setKeepAlive } = Socket.prototype;
Socket.prototype.setKeepAlive = function (...options) {
  if (!this.connecting) return setKeepAlive.apply(this, options);
  return this.once('connect', () => setKeepAlive.apply(this, options));
};

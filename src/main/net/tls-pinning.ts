import { createHash, X509Certificate } from 'node:crypto';
import { Agent } from 'node:https';
import { connect, type ConnectionOptions, type TLSSocket } from 'node:tls';

const CONNECT_TIMEOUT_MS = 20_000;

/** The pin of RFC 7469: a certificate's public key, hashed. Null when the text is no certificate. */
export function spkiPinFromPem(pem: string): string | null {
  try {
    return pinOf(new X509Certificate(pem));
  } catch {
    return null;
  }
}

export function certificatePinsMatch(
  chain: readonly X509Certificate[],
  allowed: ReadonlySet<string>,
): boolean {
  return chain.some((certificate) => allowed.has(pinOf(certificate)));
}

function pinOf({ publicKey }: X509Certificate): string {
  return createHash('sha256')
    .update(publicKey.export({ type: 'spki', format: 'der' }))
    .digest('base64');
}

/**
 * The certificates that really vouch for the leaf, each by its signature. A server may present others
 * beside them, and a pinned one is public: anybody could add it.
 */
function vouchingChain(leaf: X509Certificate | undefined): X509Certificate[] {
  const chain: X509Certificate[] = [];
  for (let certificate = leaf; certificate;) {
    chain.push(certificate);
    const issuer: X509Certificate | undefined = certificate.issuerCertificate;
    const vouches = issuer?.ca && certificate.checkIssued(issuer) && certificate.verify(issuer.publicKey);
    certificate = vouches && issuer.fingerprint256 !== certificate.fingerprint256 ? issuer : undefined;
  }
  return chain;
}

/**
 * For one host alone, whose connections are kept for the next request. Nothing is written before the connection has passed both the system's verification
 * and the pins; sessions are not resumed, since a resumed one brings no certificates to look at.
 */
export function pinnedAgent(pins: ReadonlySet<string>, ca?: string): Agent {
  const agent = new Agent({ keepAlive: true, maxCachedSessions: 0, ...(ca && { ca }) });
  type Done = (error: Error | null, socket?: TLSSocket) => void;
  const createConnection = (options: ConnectionOptions, done: Done) => {
    const socket = connect(options);
    socket.once('error', done);
    // A server may take the connection and never say a word.
    const giveUp = () => socket.destroy(new Error('no connection in time'));
    socket.setTimeout(CONNECT_TIMEOUT_MS, giveUp);
    socket.once('secureConnect', () => {
      socket.off('error', done);
      socket.setTimeout(0, giveUp);
      if (certificatePinsMatch(vouchingChain(socket.getPeerX509Certificate()), pins)) done(null, socket);
      else {
        socket.destroy();
        done(new Error('The certificate has none of the pinned keys'));
      }
    });
  };
  return Object.assign(agent, { createConnection });
}

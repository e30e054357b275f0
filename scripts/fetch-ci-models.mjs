/**
 * Fills `resources` with the model files that have a source: public ones by their own addresses, private ones from one
 * archive. Uses Node alone.
 *
 * PELLUX_MODELS_ARCHIVE_URL  the archive's address, or those of its parts in order
 * PELLUX_MODELS_TOKEN        opens the archive's place
 * CI_MODELS_SKIP_ARCHIVE=1   leaves the private files alone
 */
import { spawnSync } from 'node:child_process';
import { createReadStream, createWriteStream, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { faultOf, putInPlace, readManifest, root } from './models/manifest.mjs';

const ARCHIVE = 'pellux-desktop-models.tgz';
/**
 * Holds the parts, the joined archive and what is unpacked from it. It lies inside the project, so
 * files can be moved from here into their places.
 */
const scratch = join(root, '.tmp-ci-models');

/** A file under its own name is always complete. */
async function downloadTo(address, destination, headers = {}) {
  mkdirSync(dirname(destination), { recursive: true });
  const userAgent = 'Mozilla/5.0 pellux-studio-fetch-ci-models';
  // Its own words would show the address, which may be a secret.
  const answer = await fetch(address, { headers: { 'user-agent': userAgent, ...headers } }).catch((error) => {
    // Only the code is passed on: an address that can't be parsed ends as "download failed
    // (ERR_INVALID_URL)", without the address itself.
    throw new Error(`download failed (${error.cause?.code ?? 'no answer'})`);
  });
  if (!answer.ok || !answer.body) throw new Error(`download failed ${answer.status}`);
  await pipeline(Readable.fromWeb(answer.body), createWriteStream(`${destination}.tmp`));
  // Comes only after the whole body is written; a transfer that breaks off leaves nothing but the
  // .tmp file.
  renameSync(`${destination}.tmp`, destination);
}

/**
 * Splits at commas and white space and drops empty pieces: "a, b," gives a and b. An unset
 * variable gives an empty list.
 */
const parseArchiveUrls = (text = '') => text.split(/[\s,]+/).filter(Boolean);

/**
 * Fetches one public model unless faultOf finds nothing wrong with the file that is there. A file
 * that is present but wrong is fetched again.
 */
async function fetchUrlModel(model) {
  const { id, file, source } = model;
  const fault = await faultOf(model);
  if (!fault) return console.log(`[ok] ${id} (cached)`);
  if (fault !== 'missing') console.log(`[refresh] ${id} cache mismatch, re-downloading`);
  console.log(`[get] ${id} ← ${source.url}`);
  // Lies beside the former file, which therefore stays until putInPlace takes the new one.
  const downloaded = `${file}.new`;
  await downloadTo(source.url, downloaded).catch((error) => {
    // downloadTo keeps the address out of its errors; here it is a public one from the manifest,
    // so it may be told.
    throw new Error(`${error.message} ${source.url}`);
  });
  await putInPlace(downloaded, model);
  console.log(`[ok] ${id}`);
}

/**
 * Answers the path of one archive, whether it came whole or in parts. Messages number the parts
 * instead of naming their addresses, and the token, if there is one, goes along with each request.
 */
async function downloadArchive(addresses) {
  const { PELLUX_MODELS_TOKEN: token } = process.env;
  const headers = token ? { authorization: `Bearer ${token}` } : {};
  const archive = join(scratch, ARCHIVE);
  if (addresses.length === 1) {
    console.log('[get] private model archive');
    await downloadTo(addresses[0], archive, headers);
    return archive;
  }
  for (const [index, address] of addresses.entries()) {
    console.log(`[get] private model archive part ${index + 1}/${addresses.length}`);
    const part = join(scratch, `part-${index}`);
    await downloadTo(address, part, headers);
    // Appends, so the parts have to come in the order of their addresses, one after another, and
    // no archive of an earlier run may lie there.
    await pipeline(createReadStream(part), createWriteStream(archive, { flags: 'a' }));
    // Gone before the next one is fetched, so that the disk holds just one part besides the
    // growing archive.
    rmSync(part);
  }
  console.log(`[ok] reassembled ${addresses.length} parts → ${ARCHIVE}`);
  return archive;
}

/**
 * Unpacks the whole archive into the scratch folder, but takes from it only the models it was
 * given. It stops at the first one that is missing; those before it are already in place.
 */
async function extractArchiveModels(models) {
  const addresses = parseArchiveUrls(process.env.PELLUX_MODELS_ARCHIVE_URL);
  if (addresses.length === 0) {
    const ids = models.map(({ id }) => id).join(', ');
    throw new Error(
      `PELLUX_MODELS_ARCHIVE_URL is required for private models (${ids}).
On a machine that has them, run "npm run models:pack" and publish the archive, whole or in parts under 100 MB. Then set
the variable to its address, or to those of the parts in order. Without it, CI_MODELS_SKIP_ARCHIVE=1 fetches the rest.`,
    );
  }
  // A run that failed leaves its scratch folder behind, and its half-joined archive would
  // otherwise be appended to.
  rmSync(scratch, { recursive: true, force: true });
  const extracted = join(scratch, 'extract');
  mkdirSync(extracted, { recursive: true });
  const archive = await downloadArchive(addresses);
  const { status } = spawnSync('tar', ['-xzf', archive, '-C', extracted], { stdio: 'inherit' });
  // The status is null when tar couldn't be started at all, which counts as a failure here too.
  if (status !== 0) throw new Error('failed to extract PELLUX_MODELS_ARCHIVE_URL tarball');
  for (const model of models) {
    const { archivePath } = model.source;
    const member = join(extracted, archivePath);
    if (!existsSync(member)) throw new Error(`${model.id}: missing ${archivePath} inside archive`);
    await putInPlace(member, model);
    console.log(`[ok] ${model.id} (from archive)`);
  }
  rmSync(scratch, { recursive: true });
}

/**
 * Asks for the archive only if some private file is missing or wrong. On a machine that has them
 * all, the address needn't be set.
 */
async function fetchArchiveModels(models) {
  const wanted = [];
  for (const model of models) {
    if (await faultOf(model)) wanted.push(model);
    else console.log(`[ok] ${model.id} (local)`);
  }
  if (wanted.length > 0) await extractArchiveModels(wanted);
}

async function run() {
  const models = readManifest();
  // A model without a source matches neither kind: nobody fetches it, but the check at the end
  // still covers it.
  const from = (kind) => models.filter(({ source }) => source?.kind === kind);
  for (const model of from('url')) await fetchUrlModel(model);

  const isSkipping = process.env.CI_MODELS_SKIP_ARCHIVE === '1';
  if (isSkipping) console.warn('[warn] CI_MODELS_SKIP_ARCHIVE=1 — skipping proprietary models');
  else await fetchArchiveModels(from('archive'));

  // Looks at the files anew, whatever the steps above did. Optional models are passed over, and so
  // are the private ones when they were skipped on purpose.
  const faults = [];
  for (const model of models) {
    if (!model.required || (isSkipping && model.source?.kind === 'archive')) continue;
    const fault = await faultOf(model);
    if (fault) faults.push(fault === 'missing' ? model.path : `${model.path} (${fault})`);
  }
  if (faults.length > 0) {
    throw new Error(
      ['Required models missing or invalid:', ...faults.map((item) => `  - ${item}`)].join('\n'),
    );
  }
  console.log('All required CI models ready.');
}

run().catch((error) => {
  console.error(error.message);
  // Sets the code without forcing an exit, so that the message can still be written out.
  process.exitCode = 1;
});

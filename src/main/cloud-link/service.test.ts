/*
 * Drives the link as the application would, with real files and a real service, and looks at what
 * ends up in folders, rows and snapshots. One service, one temporary folder and two accounts serve
 * all tests; each test makes an album of its own through newAlbum. openMachine then gives it a
 * machine, whose profile folder outlives the link: closing a link and opening the same profile
 * again is a restart. Trouble comes from the service's switches or from mocked modules, and has to
 * be taken back before the part of a test that expects success.
 */
import {
  link as hardLink,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { CloudTransferItem } from '#shared/cloud-link-types';
import { flushNames } from '#shell/flush-names';
import { signInTo, startTestService, type SignedIn } from '../../../tests/support/album-service';
import { createHeldSession } from '../auth/held-session';
import { saveAnswer } from '../net/save-answer';
import { createLinkService } from './service';

// The real function runs inside the mock, so downloads work as usual until a test makes it reject.
// After mockReset the real one answers again, which the test of the full disk needs for its second
// poll.
vi.mock(import('../net/save-answer'), async (original) => {
  const real = await original();
  return { ...real, saveAnswer: vi.fn(real.saveAnswer) };
});
// This object is the whole module for whoever imports it: a second export that the link came to
// need would have to be added here.
vi.mock(import('#shell/flush-names'), async (original) => {
  const real = await original();
  return { flushNames: vi.fn(real.flushNames) };
});
// Failed downloads are logged by the code under test, and many of these tests make them fail.
vi.spyOn(console, 'error').mockImplementation(() => {});

const service = await startTestService();
const folder = await mkdtemp(join(tmpdir(), 'pellux-link-'));
const owner = await signInTo(service, 'studio', '13800138000');
const helper = await signInTo(service, 'laptop', '13900139000');

/**
 * Holds the links that are still to be closed. A test that plays a restart closes its first link
 * itself, so that one is closed a second time here, and close has to bear it.
 */
const opened: { close(): Promise<void> }[] = [];
afterEach(async () => {
  // The service is shared: a switch left by a test that failed halfway would act on the tests
  // after it.
  for (const name of Object.keys(service.switches))
    delete service.switches[name as keyof typeof service.switches];
  // splice(0) empties the list while handing it over, so the next test starts with no machines of
  // this one.
  await Promise.all(opened.splice(0).map((machine) => machine.close()));
});
afterAll(async () => {
  await service.close();
  await rm(folder, { recursive: true });
});

/**
 * Large enough to be cut in the middle, and far longer than the finished photos, which are a few
 * letters: inAlbum tells the two apart by this length.
 */
const size = 3_000_000;
/**
 * The name is repeated until the buffer is full, so a file with bytes of another photo, or with a
 * part missing or doubled, does not compare equal.
 */
const contentOf = (name: string) => Buffer.alloc(size, name);
const holds = async (path: string, name: string) => (await readFile(path)).equals(contentOf(name));

/**
 * The owner makes the album, the helper joins it, and the originals come in as if from a guest.
 * The names returned are those that the files get on a machine: they begin with the record's id,
 * so parseInt(name) gives the id back, and two originals with one name stay apart.
 */
async function newAlbum(albumName: string, originals: string[]) {
  const times = { activityStartTime: '2026-05-01T10:00:00Z', activityEndTime: '2026-05-02T10:00:00Z' };
  const { data } = await owner.ask('createAlbum', {
    args: { albumName, ...times, enableManualRetouch: true, enableAiRetouch: false },
  });
  const { albumId, invitationCode } = data!;
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });
  const names: string[] = [];
  for (const [index, name] of originals.entries()) {
    // One path serves for all originals, overwritten each time; the await on addOriginal lets the
    // service take the bytes before the next ones are written.
    const path = join(folder, 'guest');
    // The index goes into the content too: of two photos named IMG_1.JPG, one is filled with
    // "0IMG_1.JPG" and the other with "1IMG_1.JPG".
    await writeFile(path, contentOf(`${index}${name}`));
    names.push(localOriginalName(await service.addOriginal(albumId, path, name), name));
  }
  return { albumId, albumName, names };
}

/** The application's link at a machine with a data folder of its own. */
function openMachine(user: SignedIn, profile: string) {
  const { push, onPush } = createBridgeRegistry();
  const rows = new Map<string, CloudTransferItem>();
  const downloaded: string[] = [];
  onPush((channel, payload) => {
    if (channel === 'cloudLink:transferUpdated') {
      const row = payload as CloudTransferItem;
      // Kept by file name, not by id: the row of an upload takes the place of the download's row
      // for the same photo, and only the latest state can be seen. Tests that wait for a state to
      // come again clear the map first.
      rows.set(row.fileName, row);
    }
    if (channel === 'cloudLink:downloaded') downloaded.push(...(payload as { paths: string[] }).paths);
  });
  const session = createHeldSession(user.device, push);
  const link = createLinkService({
    service: user.device,
    session,
    push,
    file: join(folder, profile, 'link.json'),
    pictures: join(folder, profile, 'Pictures'),
  });
  opened.push(link);
  // Signing in comes last, when the link is already there: it meets its user through the session,
  // just as in the tests that change the account later.
  session.setToken(user.token);
  const statusOf = (name: string) => rows.get(name)?.status;
  return { link, session, rows, statusOf, downloaded };
}

async function photosIn(directory: string) {
  const names = await readdir(directory);
  // Half downloads have names that begin with a dot and are left out here. Where they matter, the
  // tests call readdir themselves.
  return names.filter((name) => !name.startsWith('.')).sort();
}

test('two machines share the work on an album, and each photo keeps to itself', async () => {
  // Two equal names, and one with a space, quotes and Chinese letters: the local names must keep
  // the first two apart and be fit for the disk.
  const album = await newAlbum('婚礼', ['IMG_1.JPG', 'IMG_1.JPG', '仪式 "2".CR3']);
  const [first, second, third] = album.names;
  const studio = openMachine(owner, 'studio');
  const laptop = openMachine(helper, 'laptop');
  const bound = await studio.link.bindAlbum(album);
  const { originalsDir, retouchedDir } = bound.data!;
  expect((await studio.link.pollNow()).ok).toBe(true);
  expect(await photosIn(originalsDir!)).toEqual([...album.names].sort());
  expect(await holds(join(originalsDir!, second), '1IMG_1.JPG')).toBe(true);
  await vi.waitFor(() => expect(studio.downloaded).toHaveLength(3));

  // Deleted by the user, it doesn't come back.
  await rm(join(originalsDir!, third));
  // The first poll confirmed all three originals to the service, which therefore lists none of
  // them for this machine again, whether the file is still there or not.
  await studio.link.pollNow();
  expect(await photosIn(originalsDir!)).toEqual([first, second].sort());

  // Without the recursive option, mkdir would reject if the folder existed, so this also shows
  // that neither the binding nor the polls have made it.
  await mkdir(retouchedDir!);
  const localPath = join(retouchedDir!, 'export.jpg');
  await writeFile(localPath, 'finished');
  const sent = await studio.link.upload(album.albumId, [{ localPath, originalFileName: first }]);
  expect(sent.data).toEqual({ succeeded: 1, failed: 0 });
  expect(studio.link.snapshot().uploadedFileNames).toEqual([first]);

  await laptop.link.bindAlbum(album);
  const there = await laptop.link.pollNow();
  expect(there.data).toMatchObject({
    uploadedFileNames: [first],
    boundMachineCount: 2,
    oldestPendingCtime: null,
  });
  // The first photo is finished, so its original waits for nobody any more. The third was deleted
  // at the studio only, and what one machine has confirmed or deleted takes nothing from the
  // other.
  expect(await photosIn(there.data!.originalsDir!)).toEqual([second, third].sort());
});

test('a download that breaks off goes on after a restart, and keeps what is here already', async () => {
  const album = await newAlbum('断线', ['a.jpg']);
  const [name] = album.names;
  const before = openMachine(owner, 'studio');
  const { originalsDir } = (await before.link.bindAlbum(album)).data!;
  // Each answer ends after 2,000,000 of the 3,000,000 bytes, and the switch stays on to the end of
  // the test.
  service.switches.cutFilesAfter = 2_000_000;
  await before.link.setEnabled(true);
  await vi.waitFor(() =>
    expect(before.rows.get(name)).toMatchObject({ status: 'failed', error: '传输中断，稍后自动重试' }),
  );
  expect(await photosIn(originalsDir!)).toEqual([]);
  // Unbound, the album leaves nothing of it behind.
  before.link.unbindAlbum();
  // Read with the dot files: photosIn would find the folder empty even if the half download were
  // still there. unbindAlbum gives nothing to wait for, hence the repeated look.
  await vi.waitFor(async () => expect(await readdir(originalsDir!)).toEqual([]));
  // Otherwise the failure of the first round would still stand in the map, and the wait below
  // would end before the second try.
  before.rows.clear();
  await before.link.bindAlbum(album);
  await before.link.setEnabled(true);
  await vi.waitFor(() => expect(before.statusOf(name)).toBe('failed'));
  await before.link.close();

  // The rest alone is not cut.
  const { statusOf } = openMachine(owner, 'studio');
  // Nobody binds or enables anything here, so both come from the profile. Only a download that
  // goes on can succeed: 3,000,000 less the 2,000,000 kept leaves 1,000,000, which is under the
  // cut, while a fresh start would break off again.
  await vi.waitFor(() => expect(statusOf(name)).toBe('success'));
  expect(await holds(join(originalsDir!, name), '0a.jpg')).toBe(true);
  // The half download was renamed to the photo, not copied, so nothing else is left.
  expect(await readdir(originalsDir!)).toEqual([name]);
});

test('an original that the disk may have lost stays one that waits for this machine', async () => {
  const { albumId, albumName } = await newAlbum('断电', ['a.jpg']);
  const { link } = openMachine(owner, 'studio');
  await link.bindAlbum({ albumId, albumName });
  const waiting = async () =>
    (await owner.ask('listPendingOriginals', { args: { albumId, limit: 9 } })).data!.items.length;
  // The photo itself arrives, but fetchAll confirms nothing to the service unless the folder's
  // names were flushed, so the original goes on waiting.
  vi.mocked(flushNames).mockRejectedValue(new Error('EIO'));
  await link.pollNow();
  expect(await waiting()).toBe(1);
  vi.mocked(flushNames).mockReset();
  // The file is already in its place, so this pass doesn't load it again: it counts as fetched but
  // not new, the flush succeeds, and the confirmation goes out.
  await link.pollNow();
  expect(await waiting()).toBe(0);
});

test('nothing is written beyond the size that an original was told to have', async () => {
  const { names } = await newAlbum('大', ['a.jpg']);
  // Asks the device directly, past the link, with a size that is wrong on purpose: 1000, where the
  // original has 3,000,000 bytes.
  const request = {
    token: owner.token,
    recordId: parseInt(names[0]),
    file: join(folder, 'long'),
    size: 1000,
  };
  await expect(owner.device.downloadOriginal(request)).rejects.toThrow('longer');
  // The error alone would not do, since it could come after all bytes were written. stat also
  // rejects if there is no file, so the beginning must have been saved.
  expect((await stat(request.file)).size).toBeLessThanOrEqual(request.size);
});

test('a full disk is told, and costs only time', async () => {
  const album = await newAlbum('磁盘', ['a.jpg', 'b.jpg']);
  const { link } = openMachine(owner, 'studio');
  const { originalsDir } = (await link.bindAlbum(album)).data!;
  // An error of the disk is thrown on by fetch and ends the whole pass with its message, unlike a
  // refusal by the service, which concerns a single photo.
  vi.mocked(saveAnswer).mockRejectedValue(Object.assign(new Error('no space'), { code: 'ENOSPC' }));
  expect(await link.pollNow()).toMatchObject({ ok: false, message: '磁盘空间不足' });
  expect(link.snapshot().problem).toBe('磁盘空间不足');
  vi.mocked(saveAnswer).mockReset();
  // Both photos come at once: only a refusal by the service makes an original pause, and a full
  // disk records none.
  expect(await link.pollNow()).toMatchObject({ ok: true, data: { problem: undefined } });
  expect(await photosIn(originalsDir!)).toEqual([...album.names].sort());
});

test('into a folder that others share come only photos, and nothing is written through their links', async () => {
  // The last name looks like a photo but ends in .lnk, so what counts is the end of the name.
  const album = await newAlbum('共享', ['a.jpg', 'b.jpg', '婚礼.jpg.lnk']);
  const [photo, linked, program] = album.names;
  const { link, rows, statusOf } = openMachine(owner, 'studio');
  const { originalsDir } = (await link.bindAlbum(album)).data!;
  const own = join(folder, 'own.txt');
  await writeFile(own, 'own');
  // Must build the same name as partialName does. With any other, the links below would lie beside
  // the downloads and the test would prove nothing.
  const partialOf = (name: string) => join(originalsDir!, `.pellux-${parseInt(name)}.part`);
  // Both kinds of link lead from the place of a half download to the user's own file. Bytes
  // written into what is found there would land in own.txt.
  await symlink(own, partialOf(photo));
  await hardLink(own, partialOf(linked));

  expect(await link.pollNow()).toMatchObject({ ok: true });
  expect(await readFile(own, 'utf8')).toBe('own');
  expect(await photosIn(originalsDir!)).toEqual([photo, linked].sort());
  expect(await holds(join(originalsDir!, photo), '0a.jpg')).toBe(true);
  expect(rows.get(program)).toMatchObject({ status: 'skipped', error: '不是照片' });
  // What was left out counts as fetched and was confirmed, so the second poll doesn't list it and
  // puts no row for it.
  rows.clear();
  await link.pollNow();
  expect(statusOf(program), 'it is told once').toBeUndefined();
});

test('whatever the service answers, the link goes on, and learns nothing wrong', async () => {
  const album = await newAlbum('乱', ['a.jpg']);
  // Bound and enabled while the service still answers properly, so that the profile holds a state
  // which the odd answers could spoil.
  const before = openMachine(owner, 'odd');
  await before.link.bindAlbum(album);
  await before.link.setEnabled(true);
  await before.link.close();
  const odd = { items: [], uploadedFileNames: 7, boundMachineCount: 'two' };
  // Each of these comes as a success, with code 0, but in a wrong shape: no object at all, a list,
  // or fields of the wrong type. A 7 in place of the names must end as an empty list, and "two" as
  // null, with the binding untouched.
  for (const data of ['text', [null, 7], odd, { ...odd, ID: owner.userId }]) {
    const body = JSON.stringify({ code: 0, data });
    service.switches.instead = { status: 200, type: 'application/json', body };
    const { link } = openMachine(owner, 'odd');
    await link.pollNow();
    expect(link.snapshot()).toMatchObject({
      binding: { albumId: album.albumId },
      uploadedFileNames: [],
      boundMachineCount: null,
    });
    // The next round opens the same profile, and two links must not work on its file together.
    await link.close();
  }
});

test('an upload that broke off goes on after a restart, and one that is refused says why', async () => {
  const album = await newAlbum('回传', ['a.jpg']);
  const jobs = [{ localPath: join(folder, 'a.jpg'), originalFileName: album.names[0] }];
  await writeFile(jobs[0].localPath, 'finished');
  const before = openMachine(owner, 'studio');
  await before.link.bindAlbum(album);
  service.switches.cut = true;
  // A photo that fails doesn't make the upload reject: the answer counts it.
  expect((await before.link.upload(album.albumId, jobs)).data).toEqual({ succeeded: 0, failed: 1 });
  await before.link.close();
  delete service.switches.cut;

  const { link, rows } = openMachine(owner, 'studio');
  // upload isn't called again: the job was kept in the profile and starts by itself with the new
  // link.
  await vi.waitFor(() => expect(rows.get(album.names[0])?.status).toBe('success'));
  await vi.waitFor(() => expect(link.snapshot().uploadedFileNames).toEqual(album.names));

  // The service knows no album under this id. That is a refusal, not a broken connection, and its
  // reason has to reach the row.
  const gone = await link.upload(album.albumId + 1, jobs);
  expect(gone.data).toEqual({ succeeded: 0, failed: 1 });
  expect(rows.get(album.names[0])).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('相册已删除'),
  });
});

test('photos that the service can not take now, such as with a full disk, wait there and go up later', async () => {
  const { albumId, albumName, names } = await newAlbum('满', ['a.jpg', 'b.jpg']);
  const jobs = names.map((originalFileName) => ({ localPath: join(folder, 'a.jpg'), originalFileName }));
  await writeFile(jobs[0].localPath, 'finished');
  const before = openMachine(owner, 'studio');
  await before.link.bindAlbum({ albumId, albumName });
  const message = '相册服务的磁盘空间不足';
  // The same trouble told in two ways: by the code in the body of an answer with status 200, and
  // by the HTTP status 503. Both must leave the photos waiting, with the service's own message in
  // their rows.
  for (const [status, code] of [
    [200, 507],
    [503, 7],
  ]) {
    const body = JSON.stringify({ code, msg: message });
    service.switches.instead = { status, type: 'application/json', body };
    expect((await before.link.upload(albumId, jobs)).data).toEqual({ succeeded: 0, failed: 2 });
    for (const name of names) {
      expect(before.rows.get(name)).toMatchObject({ status: 'failed', error: message });
    }
  }
  await before.link.close();
  delete service.switches.instead;

  const { statusOf } = openMachine(owner, 'studio');
  // The second link gets no jobs from the test, so a photo that had been given up as refused would
  // stay without a row here.
  await vi.waitFor(() => expect(names.map(statusOf)).toEqual(['success', 'success']));
});

test('a photo that waited to be sent takes the place of what came meanwhile only if the user wants that', async () => {
  const album = await newAlbum('离线', ['a.jpg', 'b.jpg']);
  const [seen, unseen] = album.names;
  const write = async (content: string) => {
    const localPath = join(folder, `${content}.jpg`);
    await writeFile(localPath, content);
    return localPath;
  };
  // Sends a finished photo from the other account, with content that tells it from this machine's
  // "here".
  const finishElsewhere = async (originalFileName: string) => {
    const file = await write('elsewhere');
    const args = { albumId: album.albumId, originalFileName, fileName: 'a.jpg' };
    expect(await helper.upload('uploadFinished', { file, args })).toMatchObject({ ok: true });
  };
  // Looks into the service's own folder, where originals and finished photos lie together, and
  // drops the originals by length. It counts letters, not bytes: "0a.jpg" repeated gives 3,000,000
  // of both, but an original with a Chinese name would have fewer letters than bytes and be taken
  // for a finished photo. Sorted, since the order of the folder means nothing.
  const inAlbum = async () => {
    const files = join(service.folder, 'files', 'albums', String(album.albumId));
    const contents = (await readdir(files)).map((name) => readFile(join(files, name), 'utf8'));
    return (await Promise.all(contents)).filter((content) => content.length < size).sort();
  };

  await finishElsewhere(seen);
  const before = openMachine(owner, 'studio');
  await before.link.bindAlbum(album);
  // This wait makes the difference between the two photos: the link knows that the first was
  // finished elsewhere before the user sends his own, but can't know it of the second.
  await vi.waitFor(() => expect(before.link.snapshot().uploadedFileNames).toEqual([seen]));
  service.switches.cut = true;
  const localPath = await write('here');
  const jobs = album.names.map((originalFileName) => ({ localPath, originalFileName }));
  expect((await before.link.upload(album.albumId, jobs)).data).toEqual({ succeeded: 0, failed: 2 });
  await before.link.close();
  delete service.switches.cut;
  // Comes while the link is closed and its own version still waits to be sent.
  await finishElsewhere(unseen);

  const { link, rows, statusOf } = openMachine(owner, 'studio');
  // The first replaces a photo that the user could see, so it goes up. The second would replace
  // one that came after he had sent his, so it stops and asks.
  await vi.waitFor(() => expect([seen, unseen].map(statusOf)).toEqual(['success', 'failed']));
  expect(rows.get(unseen)).toMatchObject({ isLate: true, error: expect.stringContaining('其他机器已回传') });
  expect(await inAlbum()).toEqual(['elsewhere', 'here']);
  // The retry is the user's consent: the same job now replaces the other machine's photo.
  link.retry(rows.get(unseen)!.id);
  await vi.waitFor(() => expect(statusOf(unseen)).toBe('success'));
  expect(await inAlbum()).toEqual(['here', 'here']);

  // The export of a batch takes long, and the link has heard of the other machine's photo meanwhile.
  const { albumId } = album;
  // Marks the state of the album at the start of the export, before the helper sends again.
  const seenChange = (await owner.ask('presenceHeartbeat', { args: { albumId } })).data!.lastChange;
  const file = await write('elsewhere');
  const args = { albumId, originalFileName: seen, fileName: 'a.jpg' };
  await helper.upload('uploadFinished', { file, args });
  await link.pollNow();
  // By now the link itself has polled and knows the newer photo, so its own knowledge would let
  // the batch through. The mark that each job carries is older, and it decides: the first photo is
  // held back, the second replaces only this machine's own.
  const batch = jobs.map((job) => ({ ...job, seenChange }));
  expect((await link.upload(album.albumId, batch)).data).toEqual({ succeeded: 1, failed: 1 });
  expect(await inAlbum()).toEqual(['elsewhere', 'here']);
  link.retry(rows.get(seen)!.id);
  await vi.waitFor(async () => expect(await inAlbum()).toEqual(['here', 'here']));
});

test('a photo that somebody waits for goes up before hundreds of others', async () => {
  const album = await newAlbum('打包', []);
  const { link } = openMachine(owner, 'studio');
  await link.bindAlbum(album);
  const localPath = join(folder, 'finished.jpg');
  await writeFile(localPath, 'finished');
  const jobs = Array.from({ length: 60 }, (_, index) => ({ localPath, originalFileName: `${index}.jpg` }));
  // Not awaited, so that the single photo is handed in while these are still under way.
  const others = link.upload(album.albumId, jobs);
  await link.upload(album.albumId, [{ localPath, originalFileName: 'awaited.jpg' }]);
  // Sent in order, the awaited photo would come 61st. Fewer than 20 names leaves room for those
  // that were done or already on their way.
  expect(link.snapshot().uploadedFileNames.length).toBeLessThan(20);
  expect((await others).data).toEqual({ succeeded: 60, failed: 0 });
});

test('while this machine sends photo after photo, it learns all the same what others have sent', async () => {
  const album = await newAlbum('同时', ['a.jpg']);
  const localPath = join(folder, 'finished.jpg');
  await writeFile(localPath, 'finished');
  const own: string[] = [];
  // Sends a photo of this machine after the service has made its list and before the link gets it,
  // so each list is out of date on arrival. A link that dropped such lists would not learn of the
  // helper's photo. The link is declared further down, but read only after an await, when
  // openMachine has returned.
  const ask: SignedIn['device']['ask'] = async (name, ...request) => {
    const answer = await owner.device.ask(name, ...request);
    if (name === 'listFinished') {
      own.push(`own-${own.length}.jpg`);
      await link.upload(album.albumId, [{ localPath, originalFileName: own.at(-1)! }]);
    }
    return answer;
  };
  const { link } = openMachine({ ...owner, device: { ...owner.device, ask } }, 'busy');
  await link.bindAlbum(album);
  const args = { albumId: album.albumId, originalFileName: album.names[0], fileName: 'a.jpg' };
  await helper.upload('uploadFinished', { file: localPath, args });
  await link.pollNow();
  await vi.waitFor(() =>
    expect(link.snapshot().uploadedFileNames.toSorted()).toEqual([...album.names, ...own].sort()),
  );
});

test('the binding belongs to its account; the download rests while the album is closed', async () => {
  const album = await newAlbum('账号', ['a.jpg']);
  const { link, session } = openMachine(owner, 'shared');
  await link.bindAlbum(album);
  await link.setEnabled(true);
  session.setToken(null);
  // Signing out hides the binding but doesn't delete it: it is back below when the owner returns,
  // still enabled.
  expect(link.snapshot().binding).toBeNull();
  session.setToken(helper.token);
  // The other account has no album bound here, so there is nothing to enable.
  expect(await link.setEnabled(true)).toMatchObject({ ok: false });
  session.setToken(null);
  session.setToken(owner.token);
  await vi.waitFor(() =>
    expect(link.snapshot()).toMatchObject({ binding: album.albumId && {}, enabled: true }),
  );
  // A new name for an album that isn't bound must change nothing.
  link.noteName(album.albumId + 1, '别的');
  link.noteName(album.albumId, '新名');
  expect(link.snapshot().binding?.albumName).toBe('新名');

  await owner.ask('trashCloudAlbum', { args: { albumId: album.albumId } });
  expect(await link.pollNow()).toMatchObject({ ok: false, message: expect.stringContaining('相册已删除') });
  // Closed by the service, not by the user: his wish to download is kept, so the poll after the
  // restoring turns it on again by itself.
  expect(link.snapshot()).toMatchObject({ enabled: false, problem: expect.stringContaining('相册已删除') });

  await owner.ask('restoreDeletedAlbum', { args: { albumId: album.albumId } });
  await link.pollNow();
  expect(link.snapshot(), 'guests go on sending').toMatchObject({ enabled: true });
  // The same rest, brought about without asking the service: the binding stays, and the next poll
  // that finds the album open ends it.
  link.rest(album.albumId);
  expect(link.snapshot()).toMatchObject({ enabled: false, binding: {} });
  await link.pollNow();
  expect(link.snapshot().enabled).toBe(true);
  await link.setEnabled(false);
  await link.pollNow();
  expect(link.snapshot().enabled, 'the user wants no more').toBe(false);
});

test('a machine that starts without a network knows its album, until its user signs out', async () => {
  const album = await newAlbum('断网', ['a.jpg']);
  const before = openMachine(owner, 'travelling');
  await before.link.bindAlbum(album);
  const localPath = join(folder, 'a.jpg');
  await writeFile(localPath, 'finished');
  await before.link.upload(album.albumId, [{ localPath, originalFileName: album.names[0] }]);
  await before.link.close();

  service.switches.cut = true;
  const { link, session, statusOf } = openMachine(owner, 'travelling');
  const known = { binding: { albumId: album.albumId }, uploadedFileNames: album.names };
  // Read before any answer could come, so it can stem only from the profile.
  expect(link.snapshot()).toMatchObject(known);
  expect(await link.pollNow()).toMatchObject({ ok: false, message: expect.stringContaining('连接不上') });
  expect(link.snapshot()).toMatchObject(known);
  const later = await link.upload(album.albumId, [{ localPath, originalFileName: 'b.jpg' }]);
  expect(later.data).toEqual({ succeeded: 0, failed: 1 });
  session.setToken(null);
  session.setToken(helper.token);
  // Neither the album nor the names of its finished photos may show under another account.
  expect(link.snapshot()).toMatchObject({ binding: null, uploadedFileNames: [] });
  delete service.switches.cut;
  session.setToken(null);
  session.setToken(owner.token);
  // The photo that failed without a network has outlived two sign-outs and another user, and goes
  // up once its own account is back.
  await vi.waitFor(() => expect(statusOf('b.jpg')).toBe('success'));
});

test('what is finished on a network that answers nothing is kept, however soon the application ends', async () => {
  const album = await newAlbum('酒店', ['a.jpg']);
  const before = openMachine(owner, 'hotel');
  await before.link.bindAlbum(album);
  await before.link.close();
  const localPath = join(folder, 'a.jpg');
  await writeFile(localPath, 'finished');

  service.switches.delayMs = 5000;
  const silent = openMachine(owner, 'hotel');
  // Left without await, since the answer takes five seconds: close follows at once, and must not
  // resolve before the job is kept.
  void silent.link.upload(album.albumId, [{ localPath, originalFileName: album.names[0] }]);
  await silent.link.close();
  delete service.switches.delayMs;
  const { statusOf } = openMachine(owner, 'hotel');
  await vi.waitFor(() => expect(statusOf(album.names[0])).toBe('success'));
});

test('an album keeps its folder, shares it with nothing else, and waits for its drive', async () => {
  const album = await newAlbum('旧名', ['a.jpg']);
  const other = await newAlbum('别的', []);
  const { link } = openMachine(owner, 'folders');
  const drive = join(folder, 'drive');
  await mkdir(drive);
  // With a file of the user's in it, the chosen folder isn't used itself: the album gets a folder
  // of its own inside, named after album and id.
  await writeFile(join(drive, 'own.jpg'), 'own');
  const { originalsDir } = (await link.bindAlbum({ ...album, downloadDir: drive })).data!;
  expect(originalsDir).toBe(join(drive, `旧名 (${album.albumId})`));
  // The album has been renamed, but it is bound, so its present folder is offered and not a new
  // one.
  expect(link.defaultFolder('新名', album.albumId)).toBe(originalsDir);
  expect(await link.bindAlbum({ ...other, downloadDir: originalsDir })).toMatchObject({ ok: false });

  // Plays a drive that is unplugged. Binding still works then, but the poll has to say so and not
  // make the folder anew at the old path.
  await rename(drive, `${drive}-away`);
  expect(await link.bindAlbum({ ...album, albumName: '新名', downloadDir: originalsDir })).toMatchObject({
    ok: true,
  });
  expect(await link.pollNow()).toMatchObject({
    ok: false,
    message: expect.stringContaining('请连接所在的磁盘'),
  });
  await rename(`${drive}-away`, drive);
  expect(await link.pollNow()).toMatchObject({ ok: true });
  expect(await photosIn(originalsDir!)).toEqual(album.names);
});

test("a folder to which the album's originals were moved is taken as it is, and only what is missing comes again", async () => {
  const album = await newAlbum('搬家', ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg']);
  const { link, downloaded } = openMachine(owner, 'moving');
  const { originalsDir: home, retouchedDir } = (await link.bindAlbum(album)).data!;
  await link.pollNow();
  await mkdir(retouchedDir!);
  const finished = join(retouchedDir!, album.names[0]);
  await writeFile(finished, 'finished');
  await link.upload(album.albumId, [{ localPath: finished, originalFileName: album.names[0] }]);

  const drive = join(folder, 'new drive');
  await mkdir(drive);
  // Moved along with the originals, so the new place holds a folder with a finished photo that
  // bears the same name as its original.
  await rename(retouchedDir!, join(drive, basename(retouchedDir!)));
  const moved = join(drive, '婚礼原图');
  await rename(home!, moved);
  await rm(join(moved, album.names[3]));
  // Of another service, which began to count anew.
  await mkdir(join(drive, '0'));
  // A second folder with one fitting name but another content: it must not be taken for the
  // album's.
  await writeFile(join(drive, '0', album.names[1]), 'another photo');
  // Emptied in place, because the listener in openMachine goes on adding to this very array.
  downloaded.length = 0;
  // Only the parent folder is given, and the moved folder's name has nothing in common with the
  // album's, so it has to be found by what it holds.
  expect((await link.bindAlbum({ ...album, downloadDir: drive })).data!.originalsDir).toBe(moved);
  await link.pollNow();
  expect(await photosIn(moved)).toEqual(album.names);
  // All four were confirmed by the first poll, yet the missing one comes again: unlike a plain
  // poll, binding to another folder makes it wait once more. The three that are there aren't told
  // as new.
  await vi.waitFor(() => expect(downloaded).toEqual([join(moved, album.names[3])]));

  const elsewhere = join(folder, 'elsewhere');
  await rename(moved, elsewhere);
  await writeFile(join(elsewhere, 'own.jpg'), 'own');
  // Here the user's own file doesn't lead to a folder inside, as it would in a folder without the
  // album's originals.
  expect((await link.bindAlbum({ ...album, downloadDir: elsewhere })).data!.originalsDir).toBe(elsewhere);
});

test('a rotated token ends nothing that is under way', async () => {
  const album = await newAlbum('令牌', ['a.jpg', 'b.jpg']);
  const { link, session } = openMachine(owner, 'tokens');
  await link.bindAlbum(album);
  service.switches.rotate = true;
  // Not awaited, so that the request below gets a new token while the downloads are running. A
  // changed token of the same account must not be taken for a sign-out, which would abort them.
  const polled = link.pollNow();
  await session.ask('getUserInfo');
  expect(await polled).toMatchObject({ ok: true });
  expect(await photosIn(link.snapshot().originalsDir!)).toEqual([...album.names].sort());
});

test('of two albums that are opened one after the other, the second stays bound, however late the first one answers', async () => {
  const [first, second] = [await newAlbum('慢', []), await newAlbum('快', [])];
  const { link, session } = openMachine(owner, 'hasty');
  const ask = session.ask;
  let answer = () => {};
  const late = new Promise<void>((resolve) => (answer = resolve));
  // The first request passes, the second is held back until answer() is called, and those after it
  // reach the real function again. That one was taken out before the spy, or the mock would call
  // itself.
  vi.spyOn(session, 'ask')
    .mockImplementationOnce(ask)
    .mockImplementationOnce(async (...request) => {
      await late;
      return ask(...request);
    });
  const slow = link.bindAlbum(first);
  // Only when the second request has been made is the first binding surely stuck in it; then the
  // other album is bound from start to end.
  await vi.waitFor(() => expect(session.ask).toHaveBeenCalledTimes(2));
  await link.bindAlbum(second);
  answer();
  // The late binding must notice that it was overtaken: it reports failure and leaves the second
  // album's binding alone.
  expect(await slow).toMatchObject({ ok: false });
  expect(link.snapshot().binding).toMatchObject({ albumId: second.albumId });
});

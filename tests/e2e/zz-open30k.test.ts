import { mkdir, writeFile, mkdtemp } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { startApp } from '/work/wt-library/tests/support/app';
test('open', async () => {
  const dataDir = await mkdtemp(join(tmpdir(), 'pellux-30k-'));
  const N = 30000;
  const photos = Array.from({ length: N }, (_, i) => ({ id: randomUUID(), path: `/photos/2026-12-31 婚礼/card-${i % 10}/IMG_${10000 + i}.JPG`, name: `IMG_${10000 + i}.JPG`, ext: 'jpg', size: 12345678 + i, mtimeMs: 1700000000000.123 + i }));
  await mkdir(join(dataDir, 'photo-index'));
  await writeFile(join(dataDir, 'photo-index', 'big.json'), JSON.stringify(photos));
  const marks = Object.fromEntries(photos.map(({ id }, i) => [id, { rating: i % 6, flag: 'none', colorLabel: 'none' }]));
  const project = { id: 'big', name: '三万张', path: '/photos/2026-12-31 婚礼', photoCount: N, photos: photos.slice(0, 300), coverPhotoIds: [], createdAt: 1, updatedAt: 1, sourceMode: 'folder', sources: ['/photos/2026-12-31 婚礼'] };
  const items = { 'orvane.auth.v1': JSON.stringify({ token: 'test-session', user: null }), 'pellux-studio.projects.v1': JSON.stringify([project]), 'pellux-studio.photo-marks.v1': JSON.stringify(marks) };
  await writeFile(join(dataDir, 'page-storage.json'), JSON.stringify({ items, secrets: {} }));
  const app = await startApp({ dataDir });
  const ev = async (expression: string) => { const r: any = await app.cdp('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true }); if (r.exceptionDetails) throw new Error(JSON.stringify(r.exceptionDetails)); return r.result.value; };
  await new Promise((r) => setTimeout(r, 1500));
  console.log(await ev(`(async()=>{ const out=[]; const time=async(n,f)=>{const t=performance.now(); const r=await f(); out.push(n+' '+(performance.now()-t).toFixed(0)); return r;};
   for(let k=0;k<4;k++){ 
    const list=await time('read', ()=>api.library.readPhotoIndex('big'));
    const text=await time('stringify',()=>JSON.stringify(list));
    await time('parse',()=>JSON.parse(text));
    await time('map',()=>new Map(list.map(p=>[p.path,p])));
    const c=new Intl.Collator(undefined,{numeric:true});
    await time('sort',()=>[...list].sort((a,b)=>c.compare(a.name,b.name)));
    await time('write',()=>api.library.writePhotoIndex('big2',list));
    out.push('\\n'); }
   return out.join(', ')})()`));
  await app.quit();
}, 60000);

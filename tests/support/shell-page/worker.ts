/** Tries what a worker of the page may do, and what it may not. */
addEventListener('message', async ({ data: elsewhere }) => {
  const worked = (result: Promise<unknown>) =>
    result.then(
      () => true,
      () => false,
    );
  const script = URL.createObjectURL(new Blob(['export default 1'], { type: 'text/javascript' }));
  postMessage({
    blobScript: await worked(import(/* @vite-ignore */ script)),
    blobData: await worked(fetch(script)),
    elsewhere: await worked(fetch(elsewhere)),
  });
});

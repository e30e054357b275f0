import { join } from 'node:path';
import { build, type BuildEnvironmentOptions } from 'vite';

const source = import.meta.dirname;

/** Builds the test application as the product is built and answers its main script. */
export async function buildShellPage(): Promise<string> {
  const outDir = join(source, '../../../out/shell-test');
  const buildPart = (options: BuildEnvironmentOptions) =>
    build({
      configFile: false,
      logLevel: 'warn',
      root: source,
      base: './',
      build: { outDir, emptyOutDir: false, minify: false, ...options },
    });
  await buildPart({
    ssr: join(source, 'main.ts'),
    target: 'node20',
    rolldownOptions: { output: { entryFileNames: 'main.js' } },
  });
  await buildPart({
    rolldownOptions: {
      input: join(source, 'preload.ts'),
      output: { format: 'iife', entryFileNames: 'preload.js' },
    },
  });
  await buildPart({ rolldownOptions: { input: join(source, 'index.html') } });
  return join(outDir, 'main.js');
}

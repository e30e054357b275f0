import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run } from '../setup.mjs';

/** The release of Debian whose libraries know today's cameras. */
export const NEWER_RELEASE = 'trixie';

/** Of this machine. */
export const ownRelease = () =>
  /VERSION_CODENAME=(\w+)/.exec(readFileSync('/etc/os-release', 'utf8'))?.[1] ?? '';

export const inFolder = (place: string, command: string) =>
  run('sh', ['-c', `cd "$1" && ${command}`, 'sh', place], { quiet: true });

/** Unpacks the packages' sources below the folder, and answers where. Leaves the machine's own lists alone. */
export function fetchSources(names: string[], release: string, folder: string): string[] {
  aptSource(names, release, folder);
  const unpacked = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return names.map((name) => join(folder, unpacked.find((entry) => entry.name.startsWith(`${name}-`))!.name));
}

/** Unpacks only the named folders of a package's source into the given one. */
export function fetchParts(name: string, release: string, folder: string, parts: string[]) {
  aptSource(['--tar-only', name], release, folder);
  const wanted = parts.map((part) => `'*/${part}'`).join(' ');
  const options = '--strip-components=1 --wildcards --no-wildcards-match-slash';
  inFolder(folder, `tar -xf ${name}_*.orig.tar.* ${options} ${wanted}`);
}

function aptSource(words: string[], release: string, folder: string) {
  const lists = join(folder, `lists-${release}`);
  mkdirSync(join(lists, 'partial'), { recursive: true });
  const places = join(folder, `${release}.list`);
  writeFileSync(places, sourcesOf(release));
  const settings = [
    `Dir::Etc::sourcelist=${places}`,
    'Dir::Etc::sourceparts=/dev/null',
    `Dir::State::lists=${lists}`,
    'Dir::Cache::pkgcache=',
    'Dir::Cache::srcpkgcache=',
    'APT::Sandbox::User=root',
  ].flatMap((setting) => ['-o', setting]);
  run('apt-get', [...settings, 'update'], { quiet: true });
  inFolder(folder, `apt-get ${settings.map((word) => `'${word}'`).join(' ')} source ${words.join(' ')}`);
}

/** From where this machine gets its packages and their security updates. */
function sourcesOf(release: string): string {
  const own = ownRelease();
  const wanted = ['--format', '$(REPO_URI) $(RELEASE)', 'Origin: Debian', 'Created-By: Packages'];
  const places = execFileSync('apt-get', ['indextargets', ...wanted], { encoding: 'utf8' }).trim();
  if (!places || !own)
    throw new Error(
      "The engine's libraries are built from Debian's sources, which this machine can't reach.",
    );
  const key = '/usr/share/keyrings/debian-archive-keyring.gpg';
  return places
    .split('\n')
    .map((place) => `deb-src [signed-by=${key}] ${place.replace(own, release)} main\n`)
    .join('');
}

/*
 * Stands in for macOS command line tools by working on ordinary files, so code that installs
 * bundles can run without macOS's tools. A bundle is a directory with its version and signature as
 * text under `Contents`, and copying or archiving it carries both along. `runFile` looks up a
 * command line in a table of forms and hands the arguments at the `*` places to the matching
 * function. Launches leave their mark in `opened`, which the caller reads afterwards.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** Writes a fake application bundle with a version and a signature state, which may name another publisher. */
export function writeBundle(path: string, version: string, signature = 'whole') {
  mkdirSync(join(path, 'Contents'), { recursive: true });
  writeFileSync(join(path, 'Contents/version'), version);
  writeFileSync(join(path, 'Contents/signature'), signature);
  return path;
}
export const versionOf = (bundle: string) => readFileSync(join(bundle, 'Contents/version'), 'utf8');

/** Fakes of macOS's disk image and bundle tools, taking the real argument lists. An image is a text file with version and signature. */
export function createFakeMac() {
  const opened: string[] = [];
  // Fails for the exact text `broken`; another publisher's name passes here and is caught by the
  // requirement check instead.
  const checkSignature = (bundle: string) => {
    if (readFileSync(join(bundle, 'Contents/signature'), 'utf8') === 'broken')
      throw new Error(`${bundle}: a sealed resource is missing or invalid`);
  };
  const publisherOf = (bundle: string) => readFileSync(join(bundle, 'Contents/signature'), 'utf8');
  const tools: [form: string, run: (...paths: string[]) => unknown][] = [
    [
      '/usr/bin/hdiutil attach -nobrowse -readonly -mountpoint * *',
      (folder, image) => {
        // `2.0.0 broken` gives a damaged bundle, `2.0.0` alone leaves the signature undefined so
        // that `writeBundle` uses `whole`, and an empty file mounts without a bundle.
        const [version, signature] = readFileSync(image, 'utf8').split(' ');
        writeFileSync(join(folder, '.DS_Store'), '');
        if (version) writeBundle(join(folder, '栖梧AI.app'), version, signature);
      },
    ],
    ['/usr/bin/hdiutil detach * -force', folder => readdirSync(folder).map(name => rmSync(join(folder, name), { recursive: true }))],
    ['/usr/bin/codesign --verify --deep --strict *', checkSignature],
    ['/usr/bin/codesign --display --requirements - *', bundle => `designated => ${publisherOf(bundle)}\n`],
    [
      '/usr/bin/codesign --verify * *',
      (requirement, bundle) => {
        // A bundle signed `whole` is displayed as `designated => whole` and so satisfies
        // `-R=whole`; one signed `other` throws.
        if (requirement !== `-R=${publisherOf(bundle)}`) throw new Error(`${bundle}: code failed to satisfy specified code requirement(s)`);
      },
    ],
    ['/usr/sbin/spctl --assess --type execute *', checkSignature],
    [
      '/usr/bin/ditto -c -k --sequesterRsrc --keepParent * *',
      (bundle, zip) => execFileSync('tar', ['-cf', zip, '-C', dirname(bundle), basename(bundle)]),
    ],
    ['/usr/bin/ditto -x -k * *', (zip, folder) => execFileSync('tar', ['-xf', zip, '-C', folder])],
    ['/usr/bin/ditto * *', (from, to) => cpSync(from, to, { recursive: true })],
    ['/usr/bin/open -n *', bundle => opened.push(versionOf(bundle))],
  ];
  async function runFile(command: string, args: string[]) {
    const words = [command, ...args];
    for (const [form, run] of tools) {
      const expected = form.split(' ');
      // The word counts must agree, which keeps `ditto * *` from taking the longer `-x -k` call.
      // Arguments aren't split, so paths may contain spaces.
      if (expected.length === words.length && expected.every((word, at) => word === '*' || word === words[at]))
        return String(run(...words.filter((_word, at) => expected[at] === '*')) ?? '');
    }
    throw new Error(`usage: ${words.join(' ')}`);
  }
  return { runFile, opened };
}

import { chooseDesktop } from './desktop.mjs';
import { installPackages, installSystemPackages } from './setup.mjs';

/** Does the minimal set-up for a start on this computer. Stores the chosen desktop in `QIWU_DESKTOP`. */
export async function prepareStart() {
  installPackages();
  const desktop = chooseDesktop();
  process.env.QIWU_DESKTOP = desktop;
  installSystemPackages(desktop);
  if (desktop === 'electron') return;
  const { load } = await import('./typescript.mjs');
  const { findChromium } = await load('standins/chromium.ts');
  try {
    process.env.QIWU_CHROMIUM = findChromium(); // look it up now: the application runs with a different home folder
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}

import { chooseDesktop } from './desktop.mjs';
import { installPackages, installSystemPackages } from './setup.mjs';

/** Sets up what a start needs on this computer, and no more. The chosen desktop is left in `QIWU_DESKTOP`. */
export async function prepareStart() {
  installPackages();
  const desktop = chooseDesktop();
  process.env.QIWU_DESKTOP = desktop;
  installSystemPackages(desktop);
  if (desktop === 'electron') return;
  const { load } = await import('./typescript.mjs');
  const { findChromium } = await load('standins/chromium.ts');
  try {
    process.env.QIWU_CHROMIUM = findChromium(); // now: the application gets another home folder
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}

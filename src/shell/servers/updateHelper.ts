// Runs after the application has ended, to put the new version in its place.
import { runInstallHelper } from '../updates/installHelper';
import { createMacTools } from '../updates/macBundles';
import { startDetached } from '../updates/runFile';

void runInstallHelper(JSON.parse(process.argv[2]), { mac: createMacTools(), startDetached });

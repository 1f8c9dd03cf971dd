// Helper that runs after the application has exited, and installs the new version.
import { runInstallHelper } from '../updates/installHelper';
import { createMacTools } from '../updates/macBundles';
import { startDetached } from '../updates/runFile';

void runInstallHelper(JSON.parse(process.argv[2]), { mac: createMacTools(), startDetached });

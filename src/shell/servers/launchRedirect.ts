// Runs after a copy that was started from a backup has ended, to open the application itself.
import { createMacTools } from '../updates/macBundles';
import { runRedirectHelper } from '../updates/redirectHelper';

void runRedirectHelper(JSON.parse(process.argv[2]), createMacTools(), process.argv[1]);

// Helper that runs after a copy started from a backup has exited, and opens the real application.
import { createMacTools } from '../updates/macBundles';
import { runRedirectHelper } from '../updates/redirectHelper';

void runRedirectHelper(JSON.parse(process.argv[2]), createMacTools(), process.argv[1]);

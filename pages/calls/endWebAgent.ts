/** Ends the agent in this page. With `stopped`, its pending model calls end too. */
export default function endWebAgent({ stopped }: { stopped: boolean }) {
  if (stopped) window.__qiwuTendrilStopped = true;
  const agent = window.__qiwuTendrilInstance;
  window.__qiwuTendrilInstance = null;
  agent?.dispose();
}

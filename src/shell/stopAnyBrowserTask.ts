interface Options {
  device: { stopCurrentTask(taskId?: string): boolean; isKnownTask(taskId: string): boolean };
  skills: { browserSkillRunner: { stop(taskId?: string): boolean } };
  agent: {
    browserAgent: { stopTask(): boolean };
    /** Returns the number of sidecars stopped. */
    scrapeRunner: { stopAll(): number };
  };
  browser: { browserView: { lockFitWidth(width: number): unknown } };
}

/** Stops the task with the given id or, without an id, every browser task. Returns true if anything was stopped. */
export function createStopAnyBrowserTask({ device, skills, agent, browser }: Options) {
  return (taskId?: string): boolean => {
    // The skill runner takes an id that it doesn't know for the run in the user's own browser.
    if (taskId) return device.stopCurrentTask(taskId) || (!device.isKnownTask(taskId) && skills.browserSkillRunner.stop(taskId));
    const stopped = [
      device.stopCurrentTask(),
      skills.browserSkillRunner.stop(),
      agent.browserAgent.stopTask(),
      agent.scrapeRunner.stopAll() > 0,
    ];
    browser.browserView.lockFitWidth(0); // ends the zoom of a skill run
    return stopped.some(Boolean);
  };
}

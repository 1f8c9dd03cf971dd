import type { DeviceBridge } from '../device';
import type { BuiltInBrowser, SkillRunner, WebAgent } from './neighbours';

interface Options {
  device: Pick<DeviceBridge, 'stopCurrentTask'>;
  skills: { browserSkillRunner: Pick<SkillRunner['browserSkillRunner'], 'stop'> };
  agent: { browserAgent: Pick<WebAgent['browserAgent'], 'stopTask'>; scrapeRunner: Pick<WebAgent['scrapeRunner'], 'stopAll'> };
  browser: { browserView: Pick<BuiltInBrowser['browserView'], 'lockFitWidth'> };
}

/** Stops the task with the given id, or without an id everything that works in a browser. True when something stopped. */
export function createStopAnyBrowserTask({ device, skills, agent, browser }: Options) {
  return (taskId?: string): boolean => {
    if (taskId) return [device.stopCurrentTask(taskId), skills.browserSkillRunner.stop(taskId)].some(Boolean);
    const stopped = [
      device.stopCurrentTask(),
      skills.browserSkillRunner.stop(),
      agent.browserAgent.stopTask(),
      Number(agent.scrapeRunner.stopAll()) > 0,
    ];
    browser.browserView.lockFitWidth(0); // ends the zoom of a skill run
    return stopped.some(Boolean);
  };
}

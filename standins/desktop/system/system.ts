import { EventEmitter } from 'node:events';

// What the application asks about the system, answered for a computer that allows everything and never sleeps.

export const systemPreferences = Object.assign(new EventEmitter(), {
  getMediaAccessStatus: (_mediaType: string) => 'granted' as const,
  askForMediaAccess: async (_mediaType: string) => true,
  isTrustedAccessibilityClient: (_prompt: boolean) => true,
});

export const nativeTheme = Object.assign(new EventEmitter(), {
  themeSource: 'system' as 'system' | 'light' | 'dark',
  shouldUseDarkColors: false,
});

export const powerMonitor = Object.assign(new EventEmitter(), {
  getSystemIdleState: (_threshold: number) => 'active' as const,
  getSystemIdleTime: () => 0,
  isOnBatteryPower: () => false,
});

/** The application has no menu bar on the drawn desktop. */
export const Menu = {
  setApplicationMenu(_menu: unknown) {},
  getApplicationMenu: () => null,
};

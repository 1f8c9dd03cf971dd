// The system queries, answered as on a computer that grants every permission.

export const systemPreferences = {
  getMediaAccessStatus: (_mediaType: string) => 'granted' as const,
  askForMediaAccess: async (_mediaType: string) => true,
  isTrustedAccessibilityClient: (_prompt: boolean) => true,
};

export const powerMonitor = {
  /** Somebody always uses this computer. */
  getSystemIdleTime: () => 0,
};

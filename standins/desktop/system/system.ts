// What the application asks about the system, answered for a computer that allows everything.

export const systemPreferences = {
  getMediaAccessStatus: (_mediaType: string) => 'granted' as const,
  askForMediaAccess: async (_mediaType: string) => true,
  isTrustedAccessibilityClient: (_prompt: boolean) => true,
};

/** The application's id on each operating system. On Windows it is stored in the shortcut that the installer creates. */
export const applicationId = (environment: 'dev' | 'prod') => `com.qiwuhe.desktop-agent${environment === 'prod' ? '' : '.dev'}`;

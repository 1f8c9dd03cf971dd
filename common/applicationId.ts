/** How the systems know the installed application. On Windows the shortcut that the installer makes carries it. */
export const applicationId = (environment: 'dev' | 'prod') => `com.qiwuhe.desktop-agent${environment === 'prod' ? '' : '.dev'}`;

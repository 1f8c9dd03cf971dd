/** The runtime puts the application's name into the user agent as it is, and strict servers refuse a header that is not ASCII. */
export const toAsciiUserAgent = (userAgent: string) => userAgent.replace(/[^ /]*[^ -~][^ /]*/g, 'Qiwu');

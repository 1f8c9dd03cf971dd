/**
 * Lets TypeScript accept imports of CSS files, typing them as any.
 */
declare module '*.css';

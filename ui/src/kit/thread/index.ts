export * from './MarkdownMessage';

export * from './codeTable';
export * from './ToneChip';

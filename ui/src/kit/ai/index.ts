export { AiEntryCard } from './AiEntryCard';
export { AiIntakeDialog } from './AiIntakeDialog';
export { type AiReading, type AiReadingOptions, useAiReading } from './useAiReading';

export { AiEntryCard } from './AiEntryCard';
export { AiIntakeDialog } from './AiIntakeDialog';
export { useAiReading } from './useAiReading';

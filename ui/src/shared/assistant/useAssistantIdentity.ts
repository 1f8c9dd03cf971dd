import { enterpriseApi } from '../../api';
import { useRecord } from '../../kit';
import builtInAvatar from './assistant.svg';

interface Feature {
  assistant?: { name?: string; avatarUrl?: string };
}

/** The team's assistant, asked for once. Without an answer there is no name, and the built-in picture. */
export function useAssistantIdentity(): { loading: boolean; name?: string; avatarUrl: string } {
  const { value, loading } = useRecord<Feature>('assistant-identity', 'team', () => enterpriseApi.getAiAssistantFeature());
  return { loading, name: value?.assistant?.name || undefined, avatarUrl: value?.assistant?.avatarUrl || builtInAvatar };
}

import { enterpriseApi } from '../../api';
import { useRecord } from '../../kit';
import builtInAvatar from './assistant.svg';

/** The team's assistant, fetched once. On failure the name is empty and the built-in picture is used. */
export function useAssistantIdentity(): { loading: boolean; name?: string; avatarUrl: string } {
  const { value, loading } = useRecord('assistant-identity', 'team', () => enterpriseApi.getAiAssistantFeature());
  return { loading, name: value?.assistant?.name || undefined, avatarUrl: value?.assistant?.avatarUrl || builtInAvatar };
}

export * from './AssistantChatWorkspace';

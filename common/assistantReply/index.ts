export * from './processSteps';
export * from './replyState';
export * from './toolLabels';

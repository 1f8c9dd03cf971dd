export { VideoGenerationApp as default } from './VideoGenerationApp';

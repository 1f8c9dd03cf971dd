export { ImageGenerationApp as default } from './ImageGenerationApp';

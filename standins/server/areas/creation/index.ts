/*
 * Sets up the routes for samples, scripts, images and videos, then gives the assistant one
 * function that starts either kind of task and returns its id. The image and video routes come
 * first because serving them yields the creating functions.
 */
import type { Area } from '../../kit';
import { offerMediaTasks } from '../chat/mediaTasks';
import { serveImages } from './images';
import { serveSamples } from './samples';
import { serveScripts } from './scripts';
import { serveVideoCatalogue } from './videoCatalogue';
import { serveVideos } from './videos';

/** Image and video generation, for the two applications and for the assistant. */
export const creation: Area = kit => {
  serveSamples(kit);
  serveVideoCatalogue(kit);
  serveScripts(kit);
  const createImage = serveImages(kit);
  const createVideo = serveVideos(kit);
  offerMediaTasks(kit, (caller, mediaType, prompt) =>
    mediaType === 'image' ? createImage(caller, { userPrompt: prompt, count: 1 }).id : createVideo(caller, { prompt }).id,
  );
};

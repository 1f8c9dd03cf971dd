/*
 * Installs the file chooser guard as soon as the script runs.
 */
import { guardFileChoosers } from '../tab/fileChooserGuard';

guardFileChoosers();

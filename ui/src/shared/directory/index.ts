// How the member directory that a team mirrors from the sibling service is asked for and shown.
export { fetchVelinDirectory, listVelinDirectoryMembers } from '../../api/library';
export * from './directoryTexts';

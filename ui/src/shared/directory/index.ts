// Requests and display texts for the member directory that a team mirrors from the collaboration platform.
export { fetchVelinDirectory, listVelinDirectoryMembers } from '../../api/library';
export * from './directoryTexts';

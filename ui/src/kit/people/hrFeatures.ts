/**
 * Optional parts of the HR application; a part that is off leaves no controls, columns and texts behind. All are on unless the
 * build setting `VITE_HR_FEATURES_OFF` lists them, separated by commas.
 */
export const isHrFeatureEnabled = (feature: 'department' | 'attendance'): boolean =>
  !(import.meta.env.VITE_HR_FEATURES_OFF ?? '').split(',').includes(feature);

/**
 * Optional parts of the HR application; a disabled part shows no controls, columns or texts. All are enabled unless the build setting
 * `VITE_HR_FEATURES_OFF` lists them, separated by commas.
 */
export const isHrFeatureEnabled = (feature: 'department' | 'attendance'): boolean =>
  !(import.meta.env.VITE_HR_FEATURES_OFF ?? '').split(',').includes(feature);

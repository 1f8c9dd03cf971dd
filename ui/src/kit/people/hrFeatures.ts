const hrFeatures = { department: true, attendance: true };

/** Optional parts of the HR application; a part that is off leaves no controls, columns and texts behind. */
export const isHrFeatureEnabled = (feature: keyof typeof hrFeatures): boolean => hrFeatures[feature];

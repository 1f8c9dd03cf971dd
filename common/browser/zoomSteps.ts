const zoomSteps = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** The next smaller and the next larger zoom factor, undefined at the ends. */
export const zoomStepsAround = (factor: number) => ({
  smaller: zoomSteps.findLast(step => step < factor - 0.001),
  larger: zoomSteps.find(step => step > factor + 0.001),
});

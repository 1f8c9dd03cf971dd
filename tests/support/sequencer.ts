import { BaseSequencer, type TestSpecification } from 'vitest/node';

const isTour = ({ moduleId }: TestSpecification) => moduleId.endsWith('/tests/tour.test.ts');

/** Runs the tour first in its group. Without timings from an earlier run, files are ordered by size, and the tour is small but slowest. */
export class TourFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return [...sorted.filter(isTour), ...sorted.filter(file => !isTour(file))];
  }
}

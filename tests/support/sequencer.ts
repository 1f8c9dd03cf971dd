import { BaseSequencer, type TestSpecification } from 'vitest/node';

const isSlowest = ({ moduleId }: TestSpecification) => /\/tests\/(tour|unsavedForms)\.test\.ts$/.test(moduleId);

/** Runs the tests that visit every page first in their group. Without timings from an earlier run, files are ordered by size. */
export class TourFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return [...sorted.filter(isSlowest), ...sorted.filter(file => !isSlowest(file))];
  }
}

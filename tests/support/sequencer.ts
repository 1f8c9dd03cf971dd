import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** The files that take longest, and then all others that start a whole application or teach a browser. */
const longest = [/\/tests\/(unsavedForms|taughtLedgers|taughtSheets|tour)\.test\.ts$/, /\/tests\//];

const rankOf = ({ moduleId }: TestSpecification) => {
  const place = longest.findIndex(files => files.test(moduleId));
  return place < 0 ? longest.length : place;
};

/** Starts long files first, so that none is left alone at the end. Without timings from an earlier run, the others are ordered by size. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return sorted.toSorted((one, other) => rankOf(one) - rankOf(other));
  }
}

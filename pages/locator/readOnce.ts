let isRemembering = false;
const forgetful: (() => void)[] = [];

/** Runs a task that changes nothing in the page, reading each element's layout only once. */
export function readOnce<Result>(task: () => Result): Result {
  if (isRemembering) return task();
  isRemembering = true;
  try {
    return task();
  } finally {
    isRemembering = false;
    for (const forget of forgetful) forget();
  }
}

/** A reading of an element that `readOnce` may remember. */
export function remembered<Answer extends NonNullable<unknown>>(read: (element: Element) => Answer): (element: Element) => Answer {
  const answers = new Map<Element, Answer>();
  forgetful.push(() => answers.clear());
  return element => {
    const known = answers.get(element);
    if (known !== undefined) return known;
    const answer = read(element);
    if (isRemembering) answers.set(element, answer);
    return answer;
  };
}

/** An element's box in the window. */
export const boxOf = remembered(element => element.getBoundingClientRect());

let known: Map<unknown, Map<Element, unknown>> | undefined;

/** Runs a task that changes nothing in the page, reading each element's layout only once. */
export function readOnce<Result>(task: () => Result): Result {
  if (known) return task();
  known = new Map();
  try {
    return task();
  } finally {
    known = undefined;
  }
}

/** A reading of an element that `readOnce` may remember. */
export function remembered<Answer>(read: (element: Element) => Answer): (element: Element) => Answer {
  return element => {
    if (!known) return read(element);
    const answers = (known.get(read) ?? new Map()) as Map<Element, Answer>;
    known.set(read, answers);
    const answer = answers.get(element) ?? read(element);
    answers.set(element, answer);
    return answer;
  };
}

/** An element's box in the window. */
export const boxOf = remembered(element => element.getBoundingClientRect());

type Read = (element: Element) => boolean;
let known: Map<Read, Map<Element, boolean>> | undefined;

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
export const remembered = (read: Read): Read => {
  return element => {
    if (!known) return read(element);
    const answers = known.get(read) ?? new Map<Element, boolean>();
    known.set(read, answers);
    let answer = answers.get(element);
    if (answer === undefined) answers.set(element, (answer = read(element)));
    return answer;
  };
};

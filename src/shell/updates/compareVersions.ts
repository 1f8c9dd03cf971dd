/** Negative when `a` is older than `b`, 0 when both are equal. */
export function compareVersions(a: unknown, b: unknown): number {
  const [left, right] = [a, b].map(version =>
    String(version ?? '0')
      .split('.')
      .map(part => Number.parseInt(part, 10) || 0),
  );
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

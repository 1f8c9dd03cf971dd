const rules: [pattern: RegExp, replacement: string][] = [
  [/Bearer\s+[^\s"',;]+/gi, 'Bearer [redacted]'],
  [/((?:password|token|secret|cookie|authorization|apikey|api_key|api-key)["']?\s*[=:]\s*["']?)[^\s"',;]+/gi, '$1[redacted]'],
  [/(https?:\/\/[^\s<>"'?#]*)(?:[?#][^\s<>"']*)?/gi, '$1'],
  [/(https?:\/\/)[^\s<>"'/]*@/gi, '$1[redacted]@'],
  [/[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g, '[email]'],
  // Identity and bank card numbers, also in groups of four.
  [/(?<!\d)(?:\d{15,19}[Xx]?|\d{4}(?: \d{4}){3}(?: \d{1,3})?)(?!\d)/g, '[number]'],
  [/\b1[3-9]\d{9}\b/g, '[phone]'],
  [/(?:\/Users\/|\/home\/|[a-z]:\\Users\\)[^/\\\s]+/gi, '/users/[redacted]'],
];

/** Removes personal data and credentials, then truncates to `maxLength`. */
export function redactDiagnosticText(value: unknown, maxLength = 8_000): string {
  const text = value === undefined || value === null ? '' : String(value);
  return rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text).slice(0, maxLength);
}

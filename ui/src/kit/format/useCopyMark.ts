import { useCallback, useEffect, useRef, useState } from 'react';
import { copyText } from './copyText';

/** Copies texts from several buttons; `copied` briefly identifies the one that has just succeeded. */
export function useCopyMark(shownMs = 1_600) {
  const [copied, setCopied] = useState<string>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = useCallback(
    async (button: string, text: string, message?: string) => {
      if (!(await copyText(text, message))) return;
      setCopied(button);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setCopied(undefined), shownMs);
    },
    [shownMs],
  );
  return { copied, copy };
}

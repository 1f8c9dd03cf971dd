import { type ReactNode, useState } from 'react';
import { Button, jsonStorage, OverlayFrame } from '../../kit';
import { hashFnv1aBase36 } from '../../shared/thread';
import { HintIcon } from './icons';

interface FirstUseGuideProps {
  guideKey: string;
  /** Identifies the user; without it everybody on this computer shares one dismissal. */
  storageScope?: string;
  eligible: boolean;
  title: string;
  description: string;
  actionLabel: string;
  onAction(): void;
  icon?: ReactNode;
}

/** Introduces a feature once for each guide and user on this computer. */
export function FirstUseGuide({
  guideKey,
  storageScope,
  eligible,
  title,
  description,
  actionLabel,
  onAction,
  icon = <HintIcon />,
}: FirstUseGuideProps) {
  const key = `qiwu.desktop.first-use.${guideKey}.v1.${hashFnv1aBase36(storageScope || 'anonymous')}`;
  // Also held here, since page storage may refuse the write.
  const [dismissedKey, setDismissedKey] = useState('');
  if (!eligible || dismissedKey === key || jsonStorage.get<unknown>(key, undefined) === 1) return null;

  function dismiss() {
    jsonStorage.set(key, 1);
    setDismissedKey(key);
  }
  function act() {
    dismiss();
    onAction();
  }
  return (
    <OverlayFrame
      width="small"
      data-first-use-guide={guideKey}
      icon={icon}
      title={title}
      closeLabel="关闭引导"
      onClose={dismiss}
      footer={
        <>
          <Button color="inherit" onClick={dismiss}>
            暂时不用
          </Button>
          <Button variant="contained" onClick={act}>
            {actionLabel}
          </Button>
        </>
      }
    >
      {description}
    </OverlayFrame>
  );
}

import { type ComponentType, useEffect, useState } from 'react';
import { RegionalLoading } from '../kit';

/** A component whose code is loaded when it is first shown. A failed load is thrown during its render. */
export function onDemand<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>, label = '加载中') {
  let Loaded: ComponentType<Props> | undefined;
  return function OnDemand(props: Props) {
    const [, setState] = useState<'loaded'>();
    const [failure, setFailure] = useState<{ error: unknown }>();
    useEffect(() => {
      if (Loaded) return;
      load().then(
        page => {
          Loaded = page.default;
          setState('loaded');
        },
        error => setFailure({ error }),
      );
    }, []);
    if (failure) throw failure.error;
    return Loaded ? <Loaded {...props} /> : <RegionalLoading minHeight="100%" label={label} />;
  };
}

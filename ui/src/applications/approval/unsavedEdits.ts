import { createContext, useContext, useState } from 'react';
import { confirm } from '../../kit';

/** Lets everything that can close the designer ask first while it has unsaved edits. */
interface UnsavedEdits {
  mark(unsaved: boolean): void;
  leave(go: () => void): Promise<void>;
}

export const UnsavedEditsContext = createContext<UnsavedEdits | undefined>(undefined);

/** The guard of the frame around, or an own one where there is none. */
export function useUnsavedEdits(): UnsavedEdits {
  const [own] = useState(createGuard);
  return useContext(UnsavedEditsContext) ?? own;
}

function createGuard(): UnsavedEdits {
  let isUnsaved = false;
  return {
    mark(unsaved) {
      isUnsaved = unsaved;
    },
    async leave(go) {
      const question = {
        title: '放弃未保存的修改',
        message: '模板还有未保存的修改，离开后将会丢失。',
        confirmText: '放弃修改',
        danger: true,
      };
      if (!isUnsaved || (await confirm(question))) go();
    },
  };
}

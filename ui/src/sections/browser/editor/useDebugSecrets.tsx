/*
 * Supplies the secret parameters of a trial run by asking for the empty ones in a dialog.
 * withSecrets opens the dialog and waits on a promise that the dialog's buttons resolve, so the
 * caller must render the returned dialog or the wait cannot end.
 */
import { useState } from 'react';
import { fieldLabel, type RunParamField, skillParamFields } from '../../../../../common/skill/parameters';
import type { BrowserSkillSpec, Variables } from '../../../../../common/skill/spec';
import { Button, OverlayFrame, Stack } from '../../../kit';
import { TextInput } from './fields';

/** A flow holds no passwords, so a trial run asks for them. They are remembered only while the editor is open. */
export function useDebugSecrets() {
  // Not cleared after a run, so the next dialog comes prefilled.
  const [typed, setTyped] = useState<Variables>({});
  const [asking, setAsking] = useState<{ fields: RunParamField[]; answer(values?: Variables): void }>();

  /** The parameters with their secrets filled in; nothing when the user cancels. */
  async function withSecrets(spec: BrowserSkillSpec, params: Variables): Promise<Variables | undefined> {
    // Only secrets with an empty value are asked for; without any, the parameters go back
    // unchanged and no dialog opens.
    const fields = skillParamFields({ ...spec, params }).filter(({ secret, name }) => secret && !params[name]);
    if (fields.length === 0) return params;
    const values = await new Promise<Variables | undefined>(answer => setAsking({ fields, answer }));
    setAsking(undefined);
    // Copies just the requested fields, so older entries in typed stay out. With pin requested,
    // typed { pin: '1', old: '2' } adds only pin; a field left untouched becomes an empty string.
    return values && { ...params, ...Object.fromEntries(fields.map(({ name }) => [name, values[name] ?? ''])) };
  }

  const dialog = asking && (
    <OverlayFrame
      title="填写调试用的保密内容"
      subtitle="只用于调试，不会保存到技能里。"
      width="small"
      onClose={() => asking.answer()}
      footer={
        <Button variant="contained" onClick={() => asking.answer(typed)}>
          开始调试
        </Button>
      }
    >
      <Stack spacing={2}>
        {asking.fields.map(field => (
          <TextInput
            key={field.name}
            type="password"
            label={fieldLabel(field)}
            value={typed[field.name]}
            onValueChange={text => setTyped({ ...typed, [field.name]: text })}
          />
        ))}
      </Stack>
    </OverlayFrame>
  );
  return { withSecrets, dialog };
}

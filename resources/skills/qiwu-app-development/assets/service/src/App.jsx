import { useCallback, useEffect, useState } from 'react';
import { api } from './api';

export function App() {
  const [notes, setNotes] = useState();
  const [text, setText] = useState('');
  const [error, setError] = useState('');
  const [isSaving, setSaving] = useState(false);

  const load = useCallback(() => {
    setError('');
    api('/notes').then(answer => setNotes(answer.notes), failure => setError(failure.message));
  }, []);
  useEffect(load, [load]);

  async function save(event) {
    event.preventDefault();
    setSaving(true);
    setError('');
    try {
      const { note } = await api('/notes', { method: 'POST', body: { text } });
      setNotes(before => [note, ...(before ?? [])]);
      setText('');
    } catch (failure) {
      setError(failure.message);
    } finally {
      setSaving(false);
    }
  }

  return (
    <main>
      <h1>便签</h1>
      <form onSubmit={save}>
        <label htmlFor="text">内容</label>
        <input id="text" value={text} maxLength={200} required onChange={event => setText(event.target.value)} />
        <button type="submit" disabled={isSaving || !text.trim()}>
          {isSaving ? '正在保存' : '保存'}
        </button>
      </form>
      {error && (
        <p role="alert">
          {error} <button type="button" onClick={load}>重新加载</button>
        </p>
      )}
      {!notes && !error && <p>正在加载…</p>}
      {notes?.length === 0 && <p>还没有便签，写下第一条吧。</p>}
      <ul>
        {notes?.map(note => (
          <li key={note.id}>{note.text}</li>
        ))}
      </ul>
    </main>
  );
}

/*
 * Turns an uploaded recording into a personal browser skill. The content is checked and its gaps
 * are filled, then it is compiled to a flow, given a free name and added through the skill store,
 * which also creates the skill's first version.
 */
import { randomUUID } from 'node:crypto';
import { browserAgentTable } from '../../../../common/api/browser';
import type { Recording } from '../../../../common/recording';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { compileRecording } from './compileRecording';
import { browserSkills } from './skillStore';

const maxLength = 400_000;

/** Saves each recording as a browser skill. */
export function serveRecordings(kit: ServerKit) {
  const skills = browserSkills(kit);

  kit.serve(browserAgentTable, {
    saveBrowserRecording(call) {
      const caller = company(kit).caller(call);
      const recording = readRecording(call.body?.content);
      const { intent, site } = recording;
      const spec = compileRecording(recording);
      // The cut to 100 characters leaves room for a number below the store's limit of 120.
      const wanted = (spec.meta?.name || '网页技能').slice(0, 100).trim();
      let name = wanted;
      // `add` refuses a name that the caller already uses, so a free one is found first: with "下单"
      // and "下单 2" taken, the result is "下单 3".
      for (let number = 2; skills.hasName(caller, name); number++) name = `${wanted} ${number}`;
      const description = intent || `在「${site.name}」的操作`;
      const given = { name, description, triggers: intent || name, notes: spec.notes, siteOrigin: site.origin, spec };
      return { recordingKey: `recording-${randomUUID()}`, skill: skills.add(caller, given, '由录制生成') };
    },
  });
}

function readRecording(content: unknown): Recording {
  // Objects are serialized so that both forms pass the same length limit and parser. Missing
  // content becomes the text `null`, which fails the version check below.
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? null);
  if (text.length > maxLength) throw new Refusal(413, '录制内容过大，请缩短演示后重试', 'RECORDING_TOO_LARGE');
  let recording: Partial<Recording> | null = null;
  try {
    recording = JSON.parse(text);
  } catch {
    // refused below
  }
  if (recording?.version !== 2 || !Array.isArray(recording.steps)) throw new Refusal(400, '录制内容格式不正确', 'INVALID_RECORDING');
  if (!recording.steps.length) throw new Refusal(400, '没有录到任何操作', 'EMPTY_RECORDING');
  return {
    ...(recording as Recording),
    site: { name: '', origin: '', startUrl: '', ...recording.site },
    intent: String(recording.intent ?? ''),
    viewport: recording.viewport ?? { w: 0, h: 0 },
    outcome: recording.outcome ?? null,
  };
}

import type { ComponentType } from 'react';
import { onDemand } from '../host/onDemand';
import { findSection, type Section, type SectionProps } from '../host/sections';
import ChatSection from '../sections/chat/wubao.section';

const files = import.meta.glob<{ default: ComponentType<SectionProps> }>(['../sections/*/*.section.tsx', '!../sections/chat/*']);

const pages = new Map<string, ComponentType<SectionProps>>(
  Object.entries(files).map(([path, load]) => {
    const id = path.replace(/^.*\//, '').replace(/\.section\.tsx$/, '');
    return [id, onDemand(load, findSection(id)?.loading)];
  }),
);
// The chat is the usual first screen, so it is bundled with the shell.
pages.set('wubao', ChatSection);

/** The page that serves a section. Except for the chat, its code is loaded when it is first shown. */
export const pageOf = ({ id, keptAs }: Section) => pages.get(keptAs ?? id)!;

import type { ComponentType } from 'react';
import { onDemand } from '../host/onDemand';
import { findSection, type Section, type SectionProps } from '../host/sections';

const files = import.meta.glob<{ default: ComponentType<SectionProps> }>('../sections/*/*.section.tsx');

const pages = new Map(
  Object.entries(files).map(([path, load]) => {
    const id = path.replace(/^.*\//, '').replace(/\.section\.tsx$/, '');
    return [id, onDemand(load, findSection(id)?.loading)];
  }),
);

/** The page that serves a section; its code is loaded when it is first shown. */
export const pageOf = ({ id, keptAs }: Section) => pages.get(keptAs ?? id)!;

/*
 * Holds the data of the intake form and the pure functions that change it. The form first asks
 * `batchProblem` whether a batch fits, then lets `addFiles` place it, and `chosenFiles` lists the
 * result for display, removal and counting. Existing sources are never mutated, which keeps the
 * shared `initialIntakeSources` reusable.
 */
import { isImageFile } from '../uploadArchiveImage';

export interface EmployeeArchiveQuickCreate {
  realName: string;
  employeeNo: string;
  hireDate: string;
  mobile: string;
  positionName: string;
  employmentStatus: 'active' | 'intern';
}

export interface EmployeeArchiveIntakeSources {
  identityFront?: File;
  identityBack?: File;
  bankCard?: File;
  graduationCertificates: File[];
  contracts: File[];
  resumes: File[];
  introduction: string;
  quick: EmployeeArchiveQuickCreate;
}
type Sources = EmployeeArchiveIntakeSources;

export const initialIntakeSources: Sources = {
  graduationCertificates: [],
  contracts: [],
  resumes: [],
  introduction: '',
  quick: { realName: '', employeeNo: '', hireDate: '', mobile: '', positionName: '', employmentStatus: 'active' },
};

const maxFiles = 20;
const maxBytes = 50 * 1024 * 1024;

const kindLabels = {
  identityFront: '身份证正面',
  identityBack: '身份证反面',
  bankCard: '银行卡',
  graduationCertificates: '毕业证书',
  contracts: '劳动合同',
  resumes: '简历/资料',
};
type Kind = keyof typeof kindLabels;
/** The button that added a batch of files. Files from the drop zone are sorted by type. */
export type IntakeTarget = Exclude<Kind, 'identityFront' | 'identityBack'> | 'dropZone';

/** Lists the chosen files; `without` is the sources with that file removed. */
export function chosenFiles(sources: Sources): { label: string; file: File; without: Sources }[] {
  return (Object.keys(kindLabels) as Kind[]).flatMap(kind => {
    const held = sources[kind];
    // Brings three cases to one shape: nothing held gives no entries, a single file gives one, and
    // an array gives one per file.
    return [held ?? []].flat().map((file, index) => ({
      label: kindLabels[kind],
      file,
      without: { ...sources, [kind]: Array.isArray(held) ? held.toSpliced(index, 1) : undefined },
    }));
  });
}

/** The validation message for a batch of files, if it must be rejected. */
export function batchProblem(sources: Sources, files: File[]): string | undefined {
  // A file that isn't an image is judged by its name, in any letter case: `CV.PDF` fits, `a.exe`
  // doesn't.
  const fits = (file: File) => file.size <= maxBytes && (isImageFile(file) || /\.(pdf|docx?)$/i.test(file.name));
  if (!files.every(fits)) return '仅支持图片、PDF、DOC 或 DOCX，单个文件不能超过 50MB';
  return chosenFiles(sources).length + files.length > maxFiles ? `最多添加 ${maxFiles} 个文件` : undefined;
}

export function addFiles(sources: Sources, target: IntakeTarget, files: File[]): Sources {
  if (target === 'dropZone') return files.reduce(sortIn, sources);
  // There is one card at most: the first image replaces it, and a batch without images leaves it
  // as it was.
  if (target === 'bankCard') return { ...sources, bankCard: files.find(isImageFile) ?? sources.bankCard };
  return { ...sources, [target]: [...sources[target], ...(target === 'graduationCertificates' ? files.filter(isImageFile) : files)] };
}

/**
 * Places one dropped file. The order matters: images `a`, `b` and `c` dropped on empty sources
 * become identity front, identity back and a certificate. The calls back into `addFiles` name a
 * concrete kind, so they can't loop.
 */
function sortIn(sources: Sources, file: File): Sources {
  if (!isImageFile(file)) return addFiles(sources, 'resumes', [file]);
  if (!sources.identityFront) return { ...sources, identityFront: file };
  if (!sources.identityBack) return { ...sources, identityBack: file };
  return addFiles(sources, 'graduationCertificates', [file]);
}

export interface CollectionDestination {
  mode?: string;
  directory?: string;
  parameter?: string;
  value?: string;
  collision?: string;
}

/** One file that collecting steps fill, value by value. */
export interface ExtractCollection {
  values: unknown[];
  format: 'csv' | 'json' | 'txt';
  fileName: string;
  destination: CollectionDestination;
  headers: string[];
  /** Its values are records with these headers. */
  record: boolean;
  /** The folder that the user has chosen for it. */
  chosen?: string;
  filePath?: string;
  /** Set if the file name was taken and the step doesn't allow overwriting. */
  skipped?: boolean;
}

export interface CollectedDataset {
  stepId: string;
  intent: string;
  format: string;
  values: unknown[];
}

/** The data gathered by a run's collecting steps; only those steps and `RunRecords` access it. */
export interface CollectionState {
  extractCollections: Map<string, ExtractCollection>;
  collectedData: Map<string, CollectedDataset>;
  extractionDiagnostics: Record<string, unknown>[];
}
export const startCollections = (): CollectionState => ({
  extractCollections: new Map(),
  collectedData: new Map(),
  extractionDiagnostics: [],
});

export * from './archiveRecords';
export * from './archives';
export * from './attendance';
export * from './employees';
export * from './pay';
export * from './recruitment';
export * from './recruitmentRecords';
export * from './workspace';

/** Why the schema of another program's database is not the one that we know. */
export interface SchemaFindings {
  missingTables: string[];
  /** As "table.column". */
  missingColumns: string[];
  corroborationFailures: string[];
}

export function createEmptySchemaFindings(): SchemaFindings {
  return { missingTables: [], missingColumns: [], corroborationFailures: [] };
}

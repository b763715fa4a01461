/** That of a project is called as the project, whose name is the user's own. */
export const DATASTORE_NAME =
  "CASE datastore.source_domain WHEN 'project' THEN 'Project' ELSE datastore.name END";

/** For records that hold nothing but the name. */
export function withoutProjectName(datastoreName: unknown): unknown {
  return String(datastoreName).endsWith(" [Internal]") ? "Project" : datastoreName;
}

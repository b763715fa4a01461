/** That of a project is called as the project, whose name is the user's own. */
export const DATASTORE_NAME =
  "CASE datastore.source_domain WHEN 'project' THEN 'Project' ELSE datastore.name END";

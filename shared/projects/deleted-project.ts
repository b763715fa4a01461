/** What a vault's history calls the datasource of a project that is gone. The project's own name isn't kept. */
export const DELETED_PROJECT_DATASOURCE = "project";

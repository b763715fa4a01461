/**
 * What happens to context packages. The window hears of it under the same names; it asks for packages through the
 * actions `context.package.…`.
 */
export const ContextPackageEvents = {
  SERVICE_INITIALIZED: "context-package:service-initialized",
  JOB_ACCEPTED: "context-package:job-accepted",
  STAGE_STARTED: "context-package:stage-started",
  STAGE_COMPLETED: "context-package:stage-completed",
  JOB_FINALIZED: "context-package:job-finalized",
  PACKAGES_DELETED: "context-package:packages-deleted",
} as const;

/** What `CACHE_INVALIDATE` calls the packages of a vault. */
export const CONTEXT_PACKAGES_ENTITY = "context-packages";

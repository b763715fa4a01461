/** What the window asks about support bundles. The requests and answers stand in `shared/support-bundle/`. */
export const SupportBundleIpcChannel = {
  CREATE_BUNDLE: "support-bundle:create-bundle",
  CANCEL_BUNDLE: "support-bundle:cancel-bundle",
  /** How far the bundle under way is, and what it holds once it is packed. */
  GET_PROGRESS: "support-bundle:get-progress",
  READ_FILE: "support-bundle:read-file",
  /** Goes on to the question where to save it. */
  APPROVE_CONTENTS: "support-bundle:approve-contents",
} as const;

/** The life of a support bundle. The window hears it under the same names. */
export const SupportBundleEventType = {
  BUNDLE_STARTED: "support-bundle:bundle-started",
  BUNDLE_STAGE_CHANGED: "support-bundle:bundle-stage-changed",
  BUNDLE_CANCELLING: "support-bundle:bundle-cancelling",
  BUNDLE_COMPLETED: "support-bundle:bundle-completed",
  BUNDLE_CREATED: "support-bundle:bundle-created",
  BUNDLE_CANCELLED: "support-bundle:bundle-cancelled",
  BUNDLE_TIMED_OUT: "support-bundle:bundle-timed-out",
  BUNDLE_FAILED: "support-bundle:bundle-failed",
} as const;

/** Of the words by which the user agrees. Whoever changes the words gives them a new version, and the user is asked anew. */
export const CONSENT_VERSIONS = {
  /** That a program reads what the conversation may, and what is attached to it. */
  data_egress: "1",
  /** That a program runs on this computer with the user's own rights. */
  local_runtime_trust: "1",
} as const;

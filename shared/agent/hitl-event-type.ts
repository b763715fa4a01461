/** The life of a request that a person has to answer. */
export const HITLEventType = {
  REQUEST_CREATED: "hitl:request-created",
  REQUEST_RESPONDED: "hitl:request-responded",
  REQUEST_CANCELLED: "hitl:request-cancelled",
  REQUEST_EXPIRED: "hitl:request-expired",
} as const;

export type HITLEventType = (typeof HITLEventType)[keyof typeof HITLEventType];

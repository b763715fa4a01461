import type { LinkPreviewStatus } from "../../../../../shared/data-grid/ui-block.ts";

const STATUS_BY_CODE = {
  INVALID_URL: "error",
  UNSUPPORTED_PROTOCOL: "blocked",
  EMBEDDED_CREDENTIALS: "blocked",
  HOST_NOT_ALLOWED: "blocked",
  BLOCKED_HOST: "blocked",
  LOCALHOST: "blocked",
  PRIVATE_NETWORK: "blocked",
  DNS_LOOKUP_FAILED: "error",
  FETCH_FAILED: "error",
  TOO_MANY_REDIRECTS: "error",
  TIMEOUT: "timeout",
  HTTP_NOT_FOUND: "not_found",
  HTTP_ERROR: "error",
  UNSUPPORTED_CONTENT_TYPE: "unsupported",
  CONTENT_TOO_LARGE: "error",
  PARSER_FAILED: "error",
  RESOURCE_FAILED: "error",
} as const satisfies Readonly<Record<string, LinkPreviewStatus>>;

export type LinkPreviewErrorCode = keyof typeof STATUS_BY_CODE;

const STATUSES: ReadonlyMap<string, LinkPreviewStatus> = new Map(Object.entries(STATUS_BY_CODE));

export function previewStatusForErrorCode(code: string): LinkPreviewStatus {
  return STATUSES.get(code) ?? "error";
}

interface LinkPreviewErrorDetails extends ErrorOptions {
  /** What was being handled. */
  readonly url?: string;
  readonly httpStatus?: number;
}

/** Why there is no preview of a page, or no copy of a picture. */
export class LinkPreviewError extends Error {
  override readonly name = "LinkPreviewError";
  readonly code: LinkPreviewErrorCode;
  readonly status: LinkPreviewStatus;
  readonly url: string | undefined;
  readonly httpStatus: number | undefined;

  constructor(message: string, code: LinkPreviewErrorCode, details: LinkPreviewErrorDetails = {}) {
    super(message, details);
    this.code = code;
    this.status = previewStatusForErrorCode(code);
    this.url = details.url;
    this.httpStatus = details.httpStatus;
  }
}

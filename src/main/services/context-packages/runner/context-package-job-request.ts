import type { GenerateContextPackageRequest } from "../../../../../shared/context-packages/package-requests.ts";

/** What a package is to be made of. */
export interface ContextPackageJobRequest extends GenerateContextPackageRequest {
  readonly jobId: string;
}

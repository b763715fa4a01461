import { canonicalJson } from "../canonical-json.ts";
import { digestOf } from "../digest.ts";
import type { ScopeAuthority } from "./build-scope-authority.ts";

/** Whatever is kept for a scope is kept under this, so that no run of another scope finds it. */
export const computeScopeLockHash = (authority: ScopeAuthority): string => digestOf(canonicalJson(authority));

/*
 * Holds the managed Codex settings against fixed expectations and returns one boolean for each
 * named control, which the preflight's report is made from.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import type { ControlChecks } from "../../launch/managed-runtime-preflight.ts";
import {
  buildCodexManagedConfig,
  CODEX_DISABLED_FEATURES,
  CODEX_MANAGED_ENTRIES,
} from "./codex-managed-config.ts";

/** Whether what the program is told keeps it to the vault's tools. */
export function checkCodexManagedControls(): ControlChecks {
  const isDisabled = (feature: string) => CODEX_DISABLED_FEATURES.includes(feature);
  // These entries are already TOML text, so a string is compared with its quotes: never is
  // '"never"', and an empty table is "{}".
  const { approval_policy, sandbox_mode, web_search, mcp_servers, plugins } = CODEX_MANAGED_ENTRIES;
  // Taken from the settings before they are rendered, because persistence can be read from a
  // record but not from its TOML text.
  const { history } = buildCodexManagedConfig();
  return {
    "codex.disabled.shell_tool": isDisabled("shell_tool"),
    "codex.disabled.unified_exec": isDisabled("unified_exec"),
    "codex.disabled.plugins": isDisabled("plugins"),
    "codex.disabled.apps": isDisabled("apps"),
    "codex.disabled.mcp_dependency_install": isDisabled("skill_mcp_dependency_install"),
    "codex.config.approval_never": approval_policy === '"never"',
    "codex.config.sandbox_read_only": sandbox_mode === '"read-only"',
    "codex.config.web_search_disabled": web_search === '"disabled"',
    "codex.config.mcp_servers_empty": mcp_servers === "{}",
    "codex.config.plugins_empty": plugins === "{}",
    "codex.thread.history_disabled": isRecord(history) && history.persistence === "none",
  };
}

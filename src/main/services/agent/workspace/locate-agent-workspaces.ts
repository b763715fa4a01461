import { join } from "node:path";
import { getCommonUserPath } from "../../../core/platform/common-user-path.ts";

/** The folder of all files that agents read and write. */
export const locateAgentWorkspaces = () => join(getCommonUserPath("config"), "agent-workspaces");

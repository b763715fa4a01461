/*
 * Lists the dialogs that can open over every screen, each as a store paired with the part that
 * draws it. Frame walks the list, watches each store, and draws the part while the store's value
 * isn't null. The stores are imported at once but the dialogs through dynamic imports, so any code
 * can open a dialog by setting its store before the dialog's own code is there. Frame uses the
 * position in the list as the key, so the list has to keep its order while the window lives.
 */
import { conversationQuestion } from "../ask/conversations/conversation-question.ts";
import { lookedAtAnswer } from "../ask/looking-back/looked-at-answer.ts";
import type { Store } from "../bridge/store.ts";
import { collectionQuestion } from "../collections/collection-question.ts";
import { exportRequest } from "../exports/export-request.ts";
import { packageRequest } from "../packages/package-request.ts";
import { packageToDelete } from "../packages/package-tasks.ts";
import { paletteStore } from "../palette/palette-state.ts";
import { type LazyPart, lazySoon } from "../primitives/lazy-part.ts";
import { projectQuestion } from "../projects/project-question.ts";
import { suggestionRequest } from "../reading/suggestions/suggestion-request.ts";
import { textRequest } from "../reading/written-texts/text-request.ts";
import { consentRequest } from "../settings/tokens/unlock-secrets.ts";
import { sourceQuestion } from "../sources/source-question.ts";
import { switchProblem } from "../vaults/switch-vault.ts";
import { vaultDialog } from "../vaults/vault-dialog-state.ts";

/**
 * Only null counts as closed, since Frame compares with nothing else: false, 0 or undefined would
 * draw the dialog as well. The type offers just reading and watching, because what a value means
 * is known only to the dialog and to those who set it.
 */
export interface DialogEntry {
  /** Null while the dialog is closed. Whoever sets it opens the dialog, from every screen. */
  readonly store: Pick<Store<unknown>, "subscribe" | "value">;
  /** A file of its own. It reads the store, and sets it to null when it is closed. */
  readonly Part: LazyPart<object>;
}

/** All dialogs that deeds and commands open. Those that only their own screen opens are drawn there. */
export const DIALOGS: readonly DialogEntry[] = [
  { store: paletteStore, Part: lazySoon(() => import("../palette/palette.tsx")) },
  { store: sourceQuestion, Part: lazySoon(() => import("../sources/source-dialogs.tsx")) },
  { store: projectQuestion, Part: lazySoon(() => import("../projects/project-dialogs.tsx")) },
  { store: collectionQuestion, Part: lazySoon(() => import("../collections/collection-dialogs.tsx")) },
  {
    store: conversationQuestion,
    Part: lazySoon(() => import("../ask/conversations/conversation-dialogs.tsx")),
  },
  { store: lookedAtAnswer, Part: lazySoon(() => import("../ask/looking-back/looking-back.tsx")) },
  { store: textRequest, Part: lazySoon(() => import("../reading/written-texts/text-dialog.tsx")) },
  { store: suggestionRequest, Part: lazySoon(() => import("../reading/suggestions/suggestion-dialog.tsx")) },
  { store: exportRequest, Part: lazySoon(() => import("../exports/export-dialog.tsx")) },
  { store: packageRequest, Part: lazySoon(() => import("../packages/package-dialog.tsx")) },
  { store: packageToDelete, Part: lazySoon(() => import("../packages/delete-package-dialog.tsx")) },
  { store: vaultDialog, Part: lazySoon(() => import("../vaults/vault-dialogs.tsx")) },
  { store: switchProblem, Part: lazySoon(() => import("../vaults/switch-problem-dialog.tsx")) },
  { store: consentRequest, Part: lazySoon(() => import("../settings/tokens/consent-dialog.tsx")) },
];

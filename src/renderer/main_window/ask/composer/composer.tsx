/*
 * Brings together the message field, the attachments and the choices of scope, agent and model
 * around one draft, and decides whether it may be sent. The draft lives in a store under the key
 * of its conversation: the controls change it there, and what is shown and allowed is worked out
 * from it at each render. Sending from here goes through `send`, which waits while it is undecided
 * who answers, and asks first if the agent is gone. That question and the one about another
 * provider share a dialog, which can move the draft to a new conversation.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { useStore } from "../../bridge/store.ts";
import { findModel, isOutsideModel, providerOf } from "../../models/model-id.ts";
import { cx } from "../../primitives/cx.ts";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { goTo, useRoute } from "../../routing/route.ts";
import { mayAssistantRead, useClosedToAssistant } from "../../sources/ai-access.ts";
import { AgentChoice, ModelChoice } from "./answerer-choice.tsx";
import { attachFiles } from "./attach-files.ts";
import type { Attachment } from "./attachment.ts";
import { AttachmentChips } from "./attachment-chips.tsx";
import { compactConversation } from "./compact-conversation.ts";
import { changeDraft, type Draft, detach, draftKey, draftOf, moveDraft } from "./draft.ts";
import { FileButton } from "./file-button.tsx";
import { findUntaken } from "./find-untaken.ts";
import { MessageField } from "./message-field.tsx";
import { latestModelKey } from "./model-of-conversation.ts";
import { ModelSetup } from "./model-setup.tsx";
import { OtherProviderDialog } from "./other-provider-dialog.tsx";
import { ScopeChoice } from "./scope-choice.tsx";
import { SendButtons } from "./send-buttons.tsx";
import { Suggestions } from "./suggestions.tsx";
import { useAnswerer } from "./use-answerer.ts";
import { useFieldFocus } from "./use-field-focus.ts";
import { useFileDrop } from "./use-file-drop.ts";
import { useSending } from "./use-sending.ts";
import { useUnreadableEntries } from "./use-unreadable-entries.ts";
import { WaitingMessages } from "./waiting-messages.tsx";
import { WhereItGoes } from "./where-it-goes.tsx";

interface ComposerProps {
  /** None while the conversation hasn't begun. */
  readonly thread: AgentThreadSummary | undefined;
  /** The answer that is written in it just now. */
  readonly runningExecutionId: string | undefined;
  /** Whether an assistant outside writes it. */
  readonly isAnsweredOutside?: boolean;
}

/** Where people write to the assistant, with all that decides who reads it and what is read for it. */
export function Composer({ thread, runningExecutionId, isAnsweredOutside = false }: ComposerProps) {
  const { id: vaultId } = useVault();
  // While the conversation is being read, one can write in it already.
  const [, threadId = thread?.id] = useRoute().parts;
  // Goes by the address and not by `thread` alone. Otherwise, what is typed while a conversation
  // loads would land in the draft of the vault's new one.
  const isNew = threadId === undefined;
  const key = draftKey(vaultId, threadId);
  const draft = useStore(draftOf(key));
  const { text, attachments, scope } = draft;
  // The address names a conversation, but `thread` isn't there yet.
  const isReading = !isNew && thread === undefined;
  const answerer = useAnswerer(thread, draft, isReading);
  const { models, model, trouble, agent, agents, isAgentGone, error, refetch } = answerer;
  const closed = useClosedToAssistant();
  const { unreadable, isUnknown } = useUnreadableEntries(draft, { vaultId, thread, agentId: agent?.id });
  /** What Enter was pressed for too early. */
  const [wanted, setWanted] = useState<Draft>();
  const [otherModel, setOtherModel] = useState<AvailableCatalogModel | null>(null);
  const setup = useRef<HTMLElement>(null);
  const card = useRef<HTMLDivElement>(null);
  const field = useFieldFocus(threadId);
  const sending = useSending(draft, { thread, vaultId, model, agentId: agent?.id });
  // The key is settled when the files come in, so they reach this draft even if somebody moves to
  // another conversation while they are stored. Nothing waits for that: `attachFiles` tells of its
  // failures itself.
  const takeFiles = (files: readonly File[]) => {
    void attachFiles(key, files);
    field.current?.focus();
  };
  const isOver = useFileDrop(card, takeFiles);

  // False while the list is still missing: only a list that came back empty counts.
  const hasNoModel = models?.length === 0;
  // Until it is known who answers here and may have what is attached, what is to be sent waits.
  const isUndecided = isReading || isUnknown || (models === undefined && !error);
  const whyHidden = (attachment: Attachment) => {
    // Only entries have a source in the vault, so files and collections are never hidden here.
    if (attachment.kind !== "entry") return undefined;
    if (closed && !mayAssistantRead(attachment.source, closed))
      return "Its source is closed to the assistant";
    // Reached when the source itself is open: the entry can still lie outside what this
    // conversation reads.
    return unreadable.has(attachment.id) ? "It isn’t among what this conversation may read" : undefined;
  };
  // Without a model nothing is marked as refused, and `isReady` is false all the same.
  const untaken = model ? findUntaken(attachments, model, whyHidden) : new Map<string, string>();
  // One attachment that the model itself can't take is enough. With a picture it can't see and an
  // entry from a closed source, the advice below names the model; with the entry alone, it
  // doesn't, since another model would not help.
  const isModelsFault = attachments.some((each) => untaken.has(each.id) && !whyHidden(each));
  const isOutside = model !== undefined && isOutsideModel(model);
  // Only the assistant itself has messages wait for their turn.
  const mustWait = runningExecutionId !== undefined && (isOutside || isAnsweredOutside);
  // Attachments alone are not enough: there has to be text other than spaces. A single refused
  // attachment holds back the whole message.
  const isReady = text.trim() !== "" && model !== undefined && untaken.size === 0 && !mustWait;
  // `MessageField` isn't told whether the message is ready, so whatever forbids sending has to be
  // checked here and not only at the button.
  const send = () => {
    if (hasNoModel) setup.current?.querySelector("button")?.focus();
    // Remembers the draft object itself, not a copy of its text. Once things are decided, the next
    // call clears it, so that one press of Enter leads to one message. If the models can't be
    // listed, that counts as decided too, and Enter doesn't wait for them.
    setWanted(isUndecided && text.trim() !== "" ? draft : undefined);
    if (isUndecided) return;
    // With its agent deleted, the conversation can't go on here, so the dialog opens even though
    // the model stays the same, and nothing is sent from here.
    if (isReady && isAgentGone) setOtherModel(model);
    else if (isReady && !sending.isPending) sending.mutate();
  };
  // Each change of the draft makes a new object, so the two are the same only if nothing was
  // typed, attached or chosen since Enter. Whoever wrote on meanwhile has to press it again. As an
  // effect event it sees the latest model and refusals, not those from when Enter was pressed.
  const sendWanted = useEffectEvent(() => wanted === draft && send());
  // Runs when the waiting ends, not whenever the draft changes.
  useEffect(() => {
    if (!isUndecided) sendWanted();
  }, [isUndecided]);
  // Compares providers, not models: changing between two models of one provider needs no question.
  // Both the model chosen now and the one the conversation names count, and either may be missing.
  const isKnownTo = (provider: AvailableCatalogModel) =>
    [model, findModel(models ?? [], thread?.model ?? "")].some(
      (each) => each && providerOf(each) === providerOf(provider),
    );
  // The early return leaves the draft and the remembered model untouched, so that closing the
  // dialog keeps the former choice.
  const chooseModel = (chosen: AvailableCatalogModel) => {
    // What was said was never meant for another provider. Before an assistant outside gets it, that is asked.
    if (thread && !isOutsideModel(chosen) && !isKnownTo(chosen)) return setOtherModel(chosen);
    latestModelKey.set(chosen.key);
    changeDraft(key, { modelKey: chosen.key });
  };
  // Empties only the text. Attachments and a changed scope stay in the draft for the next message.
  const compact = () => {
    changeDraft(key, { text: "" });
    if (thread && model) void compactConversation(thread.id, model);
  };
  const commands = [
    { name: "compact", does: "Sum up the older part, so that there is room for more", run: compact },
  ];
  return (
    // Notices stand above the field in which somebody writes.
    <div className={cx("flex flex-col gap-3", !isNew && "[anchor-name:--composer]")}>
      {error && <Problem what="The models could not be listed." error={error} onRetry={refetch} />}
      {hasNoModel && (
        <ModelSetup ref={setup} hasDraft={text.trim() !== ""} onDone={() => field.current?.focus()} />
      )}
      {isNew && models && !hasNoModel && text === "" && attachments.length === 0 && (
        <Suggestions
          scope={scope}
          onChoose={(suggestion) => {
            // Only the parts that the suggestion names are replaced.
            changeDraft(key, suggestion);
            field.current?.focus();
          }}
        />
      )}
      {sending.isError && (
        <Problem
          what="Your message was not sent."
          error={sending.error}
          onRetry={isReady ? send : undefined}
        />
      )}
      <div
        ref={card}
        className={cx(
          "rounded-2xl border bg-surface-0 shadow-raised transition-colors focus-within:border-focus dark:bg-surface-1",
          isOver ? "border-accent-primary border-dashed" : "border-border-default",
        )}
      >
        {thread && <WaitingMessages threadId={thread.id} runningExecutionId={runningExecutionId} />}
        {attachments.length > 0 && (
          <AttachmentChips
            attachments={attachments}
            untaken={untaken}
            onRemove={(attachment) => detach(key, attachment)}
          />
        )}
        <MessageField
          field={field}
          text={text}
          placeholder={
            isOver ? "Drop it to ask about it" : isNew ? "Ask about anything in your vault" : "Write on"
          }
          commands={thread && model && !isOutside ? commands : []}
          onChange={(typed) => changeDraft(key, { text: typed })}
          onFiles={takeFiles}
          onSend={send}
        />
        <div className="flex items-end gap-1 p-1.5">
          <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-0.5">
            <FileButton onFiles={takeFiles} />
            <ScopeChoice
              thread={thread}
              chosen={scope}
              onChange={(chosen) => changeDraft(key, { scope: chosen })}
            />
            <AgentChoice
              agents={isOutside ? [] : agents}
              agent={agent}
              onChange={(agentId) => changeDraft(key, { agentId })}
            />
            {!isReading && models && models.length > 0 && (
              <ModelChoice models={models} model={model} onOpen={refetch} onChange={chooseModel} />
            )}
          </div>
          <SendButtons
            runningExecutionId={runningExecutionId}
            isEmpty={text === ""}
            isReady={isReady}
            isSending={sending.isPending}
            onSend={send}
          />
        </div>
      </div>
      <div className="flex min-h-4 flex-wrap gap-x-4 px-3 text-xs text-text-tertiary">
        {model && <WhereItGoes model={model} />}
        {!models && !error && <p className="animate-late">Looking for your models</p>}
        {trouble && <p role="status">{trouble}</p>}
        {isAgentGone && (
          <p>The agent of this conversation was deleted. {agent?.name} can go on in a new one.</p>
        )}
        {mustWait && text !== "" && <p>You can send this once the answer is there.</p>}
        {untaken.size > 0 && (
          <p role="alert" className="text-warning-foreground">
            {isModelsFault
              ? `Remove what ${model?.displayName} can’t take, or choose another model.`
              : "Remove what may not be read."}
          </p>
        )}
      </div>
      {otherModel && thread && agent && (
        <OtherProviderDialog
          thread={thread}
          agentId={agent.id}
          from={model}
          to={otherModel}
          onForked={(newThreadId) => {
            // Takes along text, attachments and scope, and empties the draft here. This has to
            // come before `goTo`, so that the composer finds the message when the new conversation
            // opens.
            moveDraft(key, draftKey(vaultId, newThreadId), { modelKey: otherModel.key });
            // Remembered only now that the new conversation exists, not when the model was picked.
            latestModelKey.set(otherModel.key);
            goTo(`/ask/${newThreadId}`);
          }}
          onClose={() => setOtherModel(null)}
        />
      )}
    </div>
  );
}

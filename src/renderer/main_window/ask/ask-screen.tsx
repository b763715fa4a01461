/*
 * Chooses between one conversation and the start of a new one by the second part of the address.
 * The question from the address and the agreement dialog are rendered beside either, so they stay
 * mounted when the conversation changes.
 */
import { useEffect } from "react";
import { AgreementDialog } from "../outside-assistants/agreement-dialog.tsx";
import { useRoute } from "../routing/route.ts";
import { AskLayout } from "./ask-layout.tsx";
import { Composer } from "./composer/composer.tsx";
import { Conversation } from "./conversation.tsx";
import { readOpenAnswers } from "./live/follow-answers.ts";
import { AddressQuestion } from "./transcript/address-question.tsx";

/** Conversations with the assistant: the list, and beside it the one that the address names. */
export default function AskScreen() {
  const [, threadId] = useRoute().parts;
  // An effect may return nothing but a cleanup function, so void drops the promise. It runs once
  // for each mount, not for each conversation.
  useEffect(() => void readOpenAnswers(), []);
  return (
    <>
      {threadId ? <Conversation key={threadId} threadId={threadId} /> : <Beginning />}
      <AddressQuestion />
      <AgreementDialog />
    </>
  );
}

/**
 * With neither a thread nor a running execution, the composer is that of a conversation yet to
 * begin.
 */
const Beginning = () => (
  <AskLayout title="Ask">
    <div className="flex min-h-0 flex-1 flex-col justify-center-safe overflow-y-auto px-5 pt-6 pb-[12vh]">
      <div className="mx-auto w-full max-w-3xl">
        <h2 className="mb-5 text-center text-2xl font-semibold">What would you like to know?</h2>
        <Composer thread={undefined} runningExecutionId={undefined} />
      </div>
    </div>
  </AskLayout>
);

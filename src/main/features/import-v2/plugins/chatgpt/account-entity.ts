/*
 * Turns the account record of a ChatGPT export into a contact entity, together with the shape and
 * property flags that go with it.
 */
import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../shared/vocabulary/shapes.ts";

export interface ChatGptAccount {
  readonly user_id: string;
  readonly email: string;
  readonly chatgpt_plus_user: boolean;
  readonly phone_number: string;
  readonly export_date: string;
}

export function extractChatGptAccountEntity(account: ChatGptAccount) {
  const { user_id, email, chatgpt_plus_user: isPlus, phone_number, export_date } = account;
  // Empty text counts as missing: without an email the user id becomes the name and `emails` is
  // left out, and `phones` goes the same way. The organization and notes exist only for Plus
  // users. The export date stands in as the time of the last update.
  return {
    entity: {
      type: EntityType.Contact,
      subtype: DatasourceSubtypes.ChatGPT.account,
      variant: isPlus ? "chatgpt-plus" : "chatgpt-free",
      properties: {
        full_name: email || user_id,
        ...(email && { emails: [{ email, label: "other", is_primary: true }] }),
        ...(phone_number && { phones: [{ number: phone_number, label: "other", is_primary: true }] }),
        ...(isPlus && { organization: "ChatGPT Plus", notes: "ChatGPT Plus subscriber" }),
        updated_at: export_date,
      },
    },
    shape: ListShapes.item.account(["chatgpt"]),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

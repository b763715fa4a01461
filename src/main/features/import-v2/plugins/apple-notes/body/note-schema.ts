/*
 * Describes the stored messages of a note's body and parses that description on first use, after
 * which the same root is handed out. The field numbers tie it to the stored bytes, while the names
 * are those by which the decoder reads its results, so neither can be changed alone. Fields that
 * aren't listed are skipped in decoding.
 */
import protobuf from "protobufjs";

/** The fields that are read of the body of a note. Notes writes more, which concern its synchronisation. */
const SCHEMA = `
  syntax = "proto2";

  message Document { repeated Version version = 2; }
  message Version { optional bytes data = 3; }
  message String {
    optional string string = 2;
    repeated AttributeRun attributeRun = 5;
  }
  message AttributeRun {
    optional uint32 length = 1;
    optional ParagraphStyle paragraphStyle = 2;
    optional Font font = 3;
    optional uint32 fontHints = 5;
    optional int32 underline = 6;
    optional int32 strikethrough = 7;
    optional int32 superscript = 8;
    optional string link = 9;
    optional Color color = 10;
    optional AttachmentInfo attachmentInfo = 12;
    optional int32 emphasis = 14;
  }
  message ParagraphStyle {
    optional int32 style = 1;
    optional int32 alignment = 2;
    optional int32 indent = 4;
    optional Todo todo = 5;
    optional int32 startingItemNumber = 7;
    optional int32 blockQuoteLevel = 8;
  }
  message Todo {
    optional bytes todoUUID = 1;
    optional bool done = 2;
  }
  message Font {
    optional string name = 1;
    optional float pointSize = 2;
    optional uint32 fontHints = 3;
  }
  message Color {
    optional float red = 1;
    optional float green = 2;
    optional float blue = 3;
    optional float alpha = 4;
  }
  message AttachmentInfo {
    optional string attachmentIdentifier = 1;
    optional string typeUTI = 2;
  }`;

/**
 * Stays undefined until the first call.
 */
let root: protobuf.Namespace | undefined;

export function getProtoRoot(): protobuf.Namespace {
  // With keepCase the names stay as written above. Resolving everything at once links the nested
  // types before the first lookup.
  root ??= protobuf.parse(SCHEMA, { keepCase: true }).root.resolveAll();
  return root;
}

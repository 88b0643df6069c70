/*
 * Turns messages of the engine's channels into bytes and back. Plain values go to `StandardCodec`;
 * a record or a member of an enumeration gets a type byte in front, followed by its list of fields
 * or its index. Both directions use the same tables, so what is written under a byte is read back
 * as the same type.
 */
import { type MessageReader, type MessageWriter, StandardCodec } from "../standard-codec.ts";
import {
  DownloadRequest,
  EngineCapabilities,
  JsDialog,
  JsDialogKind,
  JsDialogResult,
  NavigationState,
  ResourceReport,
  SniffBody,
  SniffFrame,
  WebPermission,
} from "./engine-messages.ts";
import { type EngineRecord, isEngineRecord } from "./engine-record.ts";
import { type EngineEnumeration, EngineEnumerationMember, id } from "./engine-values.ts";

/**
 * Both ends must agree on these bytes, and no byte may stand in both tables: reading looks here
 * first and would never reach the record.
 */
const enumerations = new Map<number, EngineEnumeration<string>>([
  [129, JsDialogKind],
  [130, WebPermission],
]);

const records = new Map<number, { fromList(list: unknown): EngineRecord }>([
  [131, EngineCapabilities],
  [132, SniffFrame],
  [133, SniffBody],
  [134, NavigationState],
  [135, DownloadRequest],
  [136, JsDialog],
  [137, JsDialogResult],
  [138, ResourceReport],
]);

const typeBytes = new Map<unknown, number>([...enumerations, ...records].map(([byte, type]) => [type, byte]));

/** The values of all channels, and the engine's own records and enumerations under type bytes of their own. */
class EngineCodec extends StandardCodec {
  override writeValue(writer: MessageWriter, value: unknown): void {
    if (value instanceof EngineEnumerationMember) {
      writer.byte(typeByteOf(value.enumeration));
      // The index goes out as a `BigInt` to be written as an integer; "prompt" becomes 129 and
      // then 2.
      super.writeValue(writer, BigInt(value.index));
    } else if (isEngineRecord(value)) {
      writer.byte(typeByteOf(value.constructor));
      super.writeValue(writer, value.toList());
    } else super.writeValue(writer, value);
  }

  protected override readValueOfType(reader: MessageReader, type: number): unknown {
    const enumeration = enumerations.get(type);
    if (enumeration) {
      const index = this.readValue(reader);
      return index === null ? null : new EngineEnumerationMember(enumeration, Number(id.read(index)));
    }
    const record = records.get(type);
    // `fromList` checks the fields, so a malformed record fails the whole message. Bytes in
    // neither table are left to the standard codec.
    return record ? record.fromList(this.readValue(reader)) : super.readValueOfType(reader, type);
  }
}

function typeByteOf(type: unknown): number {
  const byte = typeBytes.get(type);
  // A new record type that is missing from the tables fails here, before its type byte is written.
  if (byte === undefined) throw new TypeError("the engine's codec doesn't know this type");
  return byte;
}

const codec = new EngineCodec();

/** Null stands for a message without bytes. */
export function encodeEngineMessage(value: unknown): Uint8Array | null {
  return codec.encode(value);
}

export function decodeEngineMessage(message: Uint8Array | null): unknown {
  return codec.decode(message);
}

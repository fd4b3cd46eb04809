import { EventEmitter } from "node:events";

export class Session extends EventEmitter {}

export const session = {
  get defaultSession(): Session {
    return this.fromPartition("");
  },
  fromPartition(_partition: string, _options?: { cache?: boolean }): Session {
    throw new Error("session.fromPartition is not built yet");
  },
};

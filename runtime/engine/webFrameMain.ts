import { EventEmitter } from "node:events";

export class WebFrameMain extends EventEmitter {
  static fromId(_processId: number, _routingId: number): WebFrameMain | undefined {
    return undefined;
  }

  static fromFrameToken(_processId: number, _frameToken: string): WebFrameMain | null {
    return null;
  }
}

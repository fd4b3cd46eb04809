import type { CustomScheme } from "electron";

export const protocol = {
  registerSchemesAsPrivileged(_schemes: CustomScheme[]): void {},
  handle(_scheme: string, _handler: (request: Request) => Response | Promise<Response>): void {},
  unhandle(_scheme: string): void {},
  isProtocolHandled(_scheme: string): boolean {
    return false;
  },
};

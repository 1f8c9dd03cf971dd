import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { createCodeInteractionServer } from '../interactionServer/server';

createCodeInteractionServer(process.env)
  .connect(new StdioServerTransport())
  .catch(error => {
    process.stderr.write(`${error?.stack ?? error}\n`);
    process.exit(1);
  });

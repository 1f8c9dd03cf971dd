import { serveTools } from '../../toolServer';
import { createCodeInteractionServer } from '../codeTools/server';

serveTools(createCodeInteractionServer(process.env)).catch(error => {
  process.stderr.write(`${error?.stack ?? error}\n`);
  process.exit(1);
});

import { serveTasks } from '../worker-process';
import { transferTasks } from './transfer-tasks';

serveTasks(transferTasks);

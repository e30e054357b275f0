import { serveTasks } from '../worker-process';
import { cullingTasks } from './culling-tasks';

serveTasks(cullingTasks);

function mpc = ac
mpc.version = '2';
mpc.baseMVA = 100;
mpc.areas = [1 1; 2 2];
mpc.bus = [ % bus_i type Pd Qd Gs Bs area Vm Va baseKV zone Vmax Vmin
 1 3 0 0 0 0 1 1.02 0 132 1 1.1 0.9;
 2 2 20 5 0 0 1 1 -3 132 1 1.1 0.9;
 3 1 40 10 1 -5 2 1 -5 33 1 1.1 0.9;
 4 4 0 0 0 0 2 1 0 33 1 1.1 0.9;
];
mpc.bus_name = { 'Bus ''A'''; 'B'; C, 'D' };
mpc.gen = [
 1 50 0 30 -30 1.02 100 1 90 10;
 2 20 0 30 -30 1.01 100 1 90 10 0 0 0 0 0 0 0 0 0 0 0;
];
mpc.gencost = [
 2 0 0 3 0.01 20 100;
 1 0 0 2 0 0 10 200;
];
mpc.branch = [
 1 2 0.01 0.05 0.02 100 0 0 0 0 1 -360 360;
 2 3 0.01 0.10 0 50 60 70 0.98 -2 1 -360 360;
 3 4 0 0 0 0 0 0 0 0 0 -360 360 0 0 0 0 0 0 0 0;
];
%{
 a block
%}
mpc.bus(1, 3) = 5; % Ohms to p.u. and kW to MW
